import type { Unsubscribe } from '#/platform/subscription';

const query = typeof matchMedia === 'undefined' ? null : matchMedia('(hover: hover) and (pointer: fine)');

/** A mouse or a trackpad is there: what a finger would pull or swipe needs a button. */
export const hasFinePointer = (): boolean => query?.matches ?? false;

/** Told when a mouse moves with no button held. A finger is never told about. */
export function onPointerMove(listener: () => void): Unsubscribe {
  let last = '';
  const onMove = ({ pointerType, buttons, clientX, clientY }: PointerEvent) => {
    // Browsers also report a mouse that lies still when what is beneath it changes.
    const place = `${clientX},${clientY}`;
    if (pointerType !== 'touch' && buttons === 0 && place !== last) listener();
    last = place;
  };
  addEventListener('pointermove', onMove);
  return () => removeEventListener('pointermove', onMove);
}

/** Takes the mouse's arrow off a film, or brings it back. */
export function hidePointer(hidden: boolean): void {
  document.documentElement.classList.toggle('no-pointer', hidden);
}

/** Called as a drag ends: a control that went along is still under the mouse, and letting go there would press it. */
export function ignoreClickOfRelease(): void {
  const refuse = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('click', refuse, true);
  setTimeout(() => removeEventListener('click', refuse, true));
}
