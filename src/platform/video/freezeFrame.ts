/** Maximum width of the copied frame, which is only shown behind a loading spinner. */
const MAX_WIDTH = 1920;

/**
 * The video element turns black whenever it loads something new. `freezeFrame` covers it with a copy of its last frame
 * until the next one is shown.
 */
export function createFreezeFrame(element: HTMLVideoElement, canvas: HTMLCanvasElement, signal: AbortSignal) {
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

  return function freezeFrame(): void {
    element.cancelVideoFrameCallback(frameRequest);
    // If the element has no frame, the copy of an earlier one stays.
    if (!canvas.hidden || element.videoWidth === 0) return;
    canvas.width = Math.min(element.videoWidth, MAX_WIDTH);
    canvas.height = Math.round((canvas.width * element.videoHeight) / element.videoWidth);
    canvas.getContext('2d')?.drawImage(element, 0, 0, canvas.width, canvas.height);
    canvas.hidden = false;
  };
}
