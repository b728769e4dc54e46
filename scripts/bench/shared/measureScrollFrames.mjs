// Runs in the page, so it can't use anything outside the function.

/** Scrolls the first visible list at a steady speed, for `time` ms. Returns the sorted frame times. */
export function measureScrollFrames([side, time]) {
  const isDown = side === 'scrollTop';
  const scroller = [...document.querySelectorAll('div, ul')].find((list) => {
    const { overflowX, overflowY } = getComputedStyle(list);
    const room = isDown ? list.scrollHeight - list.clientHeight : list.scrollWidth - list.clientWidth;
    return room > 50 && !list.closest('[inert]') && /auto|scroll/.test(isDown ? overflowY : overflowX);
  });
  return new Promise((resolve) => {
    const frames = [];
    const began = performance.now();
    let last = began;
    requestAnimationFrame(function next(now) {
      frames.push(now - last);
      last = now;
      scroller[side] = (now - began) * 1.5;
      if (now - began < time) requestAnimationFrame(next);
      else {
        scroller[side] = 0;
        resolve(frames.slice(1).sort((a, b) => a - b));
      }
    });
  });
}
