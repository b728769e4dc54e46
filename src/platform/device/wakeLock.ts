const activeTags = new Set<string>();
let lock: Promise<WakeLockSentinel> | null = null;

function update(): void {
  if (activeTags.size === 0) {
    lock?.then((sentinel) => sentinel.release()).catch(() => {});
    lock = null;
  } else if (!lock && navigator.wakeLock && document.visibilityState === 'visible') {
    const own = navigator.wakeLock.request('screen');
    lock = own;
    const forget = () => {
      if (lock === own) lock = null;
    };
    // A refusal, for example on low battery, isn't an error: the next `requestWakeLock` tries again.
    own.then((sentinel) => sentinel.addEventListener('release', forget)).catch(forget);
  }
}

// Requests the lock again when the page is shown, since the browser releases it when the page is hidden.
if (typeof document !== 'undefined') document.addEventListener('visibilitychange', update);

/** Keeps the screen on until every tag is released. */
export function requestWakeLock(tag: string): void {
  activeTags.add(tag);
  update();
}

export function releaseWakeLock(tag: string): void {
  activeTags.delete(tag);
  update();
}
