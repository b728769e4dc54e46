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
    // A refusal (an empty battery) is no failure: the next hold asks again.
    own.then((sentinel) => sentinel.addEventListener('release', forget)).catch(forget);
  }
}

// The browser lets the screen sleep as soon as the page is out of sight, and says nothing when it is back.
if (typeof document !== 'undefined') document.addEventListener('visibilitychange', update);

/** The screen stays on as long as any tag holds it. */
export function holdAwake(tag: string): void {
  activeTags.add(tag);
  update();
}

export function releaseAwake(tag: string): void {
  activeTags.delete(tag);
  update();
}
