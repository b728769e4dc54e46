import { createListeners, type Unsubscribe } from '#/platform/subscription';

/** "inactive" is the moment under a system dialog, which a browser page never learns of. */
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

/** Told when the page is closed or left, also when it was in the background already. */
export const onPageEnd = ended.add;

/** For a page that is about to end: the last moment for the app to save what it holds. */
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
