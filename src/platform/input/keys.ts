import type { Unsubscribe } from '#/platform/subscription';

const isTyping = (target: EventTarget | null) =>
  target instanceof HTMLElement && target.matches('input, textarea, [contenteditable=true]');

/**
 * The key's name, with letters in lower case regardless of Shift and Caps Lock. On a non-Latin keyboard layout, letters
 * and digits are named by the key's position.
 */
export function keyName({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  if (key.length > 1) return key;
  const isLatin = key >= ' ' && key <= '~';
  return ((!isLatin && /^(?:Key|Digit)(.)$/.exec(code)?.[1]) || key).toLowerCase();
}

/**
 * Calls `listener` with the name of each pressed key ("5", "Backspace"), without key repeat and not while the user
 * types into a field.
 */
export function onKey(listener: (key: string) => void): Unsubscribe {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.repeat || event.ctrlKey || event.metaKey || event.altKey || isTyping(event.target)) return;
    listener(keyName(event));
  };
  window.addEventListener('keydown', onKeyDown);
  return () => window.removeEventListener('keydown', onKeyDown);
}

/**
 * Calls `listener` before the focused control gets the key. If it returns `true`, the control doesn't get the key.
 * Space still presses a button that was reached by Tab, but not one that has the focus because it was clicked. Key
 * repeat of Space and letters is ignored. `tabbed` tells whether Tab was pressed since the last click.
 */
export function onShortcut(listener: (key: string, tabbed: boolean) => boolean): Unsubscribe {
  const ends = new AbortController();
  const options = { capture: true, signal: ends.signal };
  let tabbed = false;
  const onKeyDown = (event: KeyboardEvent) => {
    const { target } = event;
    const key = keyName(event);
    if (event.ctrlKey || event.metaKey || event.altKey || isTyping(target)) return;
    if (key === 'Tab') tabbed = true;
    const isOnButton = target instanceof HTMLElement && target.matches('button, [role=button]');
    if ((event.repeat && key.length === 1) || (key === ' ' && tabbed && isOnButton)) return;
    if (!listener(key, tabbed)) return;
    event.preventDefault();
    event.stopPropagation();
    // Prevents a click: buttons are clicked when Space is released, if they still have the focus.
    if (key === ' ' && isOnButton) target.blur();
  };
  addEventListener('keydown', onKeyDown, options);
  addEventListener('pointerdown', () => (tabbed = false), options);
  return () => ends.abort();
}
