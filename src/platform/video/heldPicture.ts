/** Enough for a picture that stands under a spinner. */
const MAX_WIDTH = 1920;

/**
 * The element turns black whenever it is given something new to load. A copy of its last picture lies over it from
 * `hold` until the next load shows one.
 */
export function createHeldPicture(element: HTMLVideoElement, canvas: HTMLCanvasElement, signal: AbortSignal) {
  let frameRequest = 0;

  function release(): void {
    canvas.hidden = true;
    canvas.width = 0;
  }

  element.addEventListener(
    'loadedmetadata',
    () => {
      if (canvas.hidden) return;
      element.cancelVideoFrameCallback(frameRequest);
      if (element.videoWidth === 0) release();
      else frameRequest = element.requestVideoFrameCallback(release);
    },
    { signal },
  );

  return function hold(): void {
    element.cancelVideoFrameCallback(frameRequest);
    // Without a picture of its own, the one from before the last try stays.
    if (!canvas.hidden || element.videoWidth === 0) return;
    canvas.width = Math.min(element.videoWidth, MAX_WIDTH);
    canvas.height = Math.round((canvas.width * element.videoHeight) / element.videoWidth);
    canvas.getContext('2d')?.drawImage(element, 0, 0, canvas.width, canvas.height);
    canvas.hidden = false;
  };
}
