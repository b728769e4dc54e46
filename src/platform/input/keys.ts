import type { Unsubscribe } from '#/platform/subscription';

const isTyping = (target: EventTarget | null) =>
  target instanceof HTMLElement && target.matches('input, textarea, [contenteditable=true]');

/**
 * A letter goes by its small one, whatever Shift and Caps Lock say. Where the keyboard writes others than the Latin ones
 * and the digits from 0 to 9, the key's place tells which of them it stands for.
 */
export function nameOf({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  if (key.length > 1) return key;
  const isLatin = key >= ' ' && key <= '~';
  return ((!isLatin && /^(?:Key|Digit)(.)$/.exec(code)?.[1]) || key).toLowerCase();
}

/**
 * Told the name of each key that is pressed on a computer's keyboard ("5", "Backspace"), once however long it is held, but
 * not what is typed into a field.
 */
export function onKey(listener: (key: string) => void): Unsubscribe {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.repeat || event.ctrlKey || event.metaKey || event.altKey || isTyping(event.target)) return;
    listener(nameOf(event));
  };
  window.addEventListener('keydown', onKeyDown);
  return () => window.removeEventListener('keydown', onKeyDown);
}

/**
 * Asked about each key before the control that has the focus; `true` takes the key. Space is left to a button that was
 * reached by the Tab key, but not to one that only has the focus because it was clicked. A held Space or letter counts once.
 */
export function onShortcut(listener: (key: string) => boolean): Unsubscribe {
  const ends = new AbortController();
  const options = { capture: true, signal: ends.signal };
  let tabbed = false;
  const onKeyDown = (event: KeyboardEvent) => {
    const { target } = event;
    const key = nameOf(event);
    if (event.ctrlKey || event.metaKey || event.altKey || isTyping(target)) return;
    if (key === 'Tab') tabbed = true;
    const isOnButton = target instanceof HTMLElement && target.matches('button, [role=button]');
    if ((event.repeat && key.length === 1) || (key === ' ' && tabbed && isOnButton)) return;
    if (!listener(key)) return;
    event.preventDefault();
    event.stopPropagation();
    // A button acts on the key's release, unless it has lost the focus by then.
    if (key === ' ' && isOnButton) target.blur();
  };
  addEventListener('keydown', onKeyDown, options);
  addEventListener('pointerdown', () => (tabbed = false), options);
  return () => ends.abort();
}
