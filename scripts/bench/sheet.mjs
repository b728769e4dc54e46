const RUNS = 7;

/**
 * Measures the frames while a sheet opens over a full list, with the CPU slowed down four times. The first two runs are
 * a warm-up.
 */
export default async ({ app, browser }) => {
  const page = await browser.newPage({ viewport: { width: 412, height: 915 } });
  await page.goto(`${app}/dev.html?page=gallery&topic=overlays`);
  const opener = page.getByRole('button', { name: 'Sheet', exact: true });
  await opener.waitFor();
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const frames = [];
  for (let run = 0; run < RUNS; run++) {
    const seen = await opener.evaluate(
      (button) =>
        new Promise((resolve) => {
          const times = [];
          let last = performance.now();
          const end = last + 400;
          button.click();
          requestAnimationFrame(function next(now) {
            times.push(now - last);
            last = now;
            if (now < end) requestAnimationFrame(next);
            else resolve(times);
          });
        }),
    );
    if (run >= 2) frames.push(...seen);
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  await page.close();
  frames.sort((a, b) => a - b);
  return [
    ['Opening a sheet, CPU slowed 4 times: usual frame', frames[frames.length >> 1], 'ms'],
    ['Opening a sheet, CPU slowed 4 times: longest frame', frames.at(-1), 'ms'],
  ];
};
