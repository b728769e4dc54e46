const holders = new Set<string>();
let lock: Promise<WakeLockSentinel> | null = null;

function update(): void {
  if (holders.size > 0 && !lock && navigator.wakeLock) {
    lock = navigator.wakeLock.request('screen');
    // A refusal (hidden page, empty battery) is no failure: the next hold asks again.
    lock.then((sentinel) => sentinel.addEventListener('release', () => (lock = null))).catch(() => (lock = null));
  } else if (holders.size === 0 && lock) {
    lock.then((sentinel) => sentinel.release()).catch(() => {});
    lock = null;
  }
}

/** The screen stays on as long as any tag holds it. */
export function holdAwake(tag: string): void {
  holders.add(tag);
  update();
}

export function releaseAwake(tag: string): void {
  holders.delete(tag);
  update();
}
