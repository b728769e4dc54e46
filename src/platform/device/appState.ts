import { createListeners, type Unsubscribe } from '#/platform/subscription';

/** "inactive" means that a system dialog is open, which browsers don't report. */
export type AppStateValue = 'active' | 'inactive' | 'background';

const changed = createListeners<[AppStateValue]>('appState');
const ended = createListeners('appState');
let last: AppStateValue = 'active';

export function currentAppState(): AppStateValue {
  return last;
}

export function onAppStateChange(listener: (state: AppStateValue) => void): Unsubscribe {
  return changed.add(listener);
}

/** Calls the listener when the page is closed or left, even if it was in the background already. */
export const onPageUnload = ended.add;

/** Call this before the page is closed or reloaded, so that the app saves its state. */
export function enterBackground(): void {
  update('background');
}

function update(next: AppStateValue): void {
  if (next === last) return;
  last = next;
  changed.emit(next);
}

if (typeof document !== 'undefined') {
  const read = () => update(document.visibilityState === 'visible' ? 'active' : 'background');
  document.addEventListener('visibilitychange', read);
  window.addEventListener('pageshow', read);
  window.addEventListener('pagehide', enterBackground);
  window.addEventListener('pagehide', () => ended.emit());
  read();
}
