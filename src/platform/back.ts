import type { Unsubscribe } from './subscription';

type BackListener = () => boolean;
const listeners: BackListener[] = [];

/** Asked newest first; `true` means that the press is dealt with and nobody else is asked. */
export function onBackPress(listener: BackListener): Unsubscribe {
  const own: BackListener = () => listener();
  listeners.push(own);
  return () => {
    const index = listeners.indexOf(own);
    if (index >= 0) listeners.splice(index, 1);
  };
}

/** A press of the device's back button. Answers whether anyone dealt with it. */
export function pressBack(): boolean {
  return [...listeners].reverse().some((listener) => listener());
}
