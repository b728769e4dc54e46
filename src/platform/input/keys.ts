import type { Unsubscribe } from '#/platform/subscription';

const isTyping = (target: EventTarget | null) =>
  target instanceof HTMLElement && target.matches('input, textarea, [contenteditable=true]');

/** Told the name of each key that is pressed on a computer's keyboard ("5", "Backspace"), but not what is typed into a field. */
export function onKey(listener: (key: string) => void): Unsubscribe {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey || isTyping(event.target)) return;
    listener(event.key);
  };
  window.addEventListener('keydown', onKeyDown);
  return () => window.removeEventListener('keydown', onKeyDown);
}
