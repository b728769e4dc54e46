import type { Unsubscribe } from '#/platform/subscription';

const query = typeof matchMedia === 'undefined' ? null : matchMedia('(hover: hover) and (pointer: fine)');

/** Whether there is a mouse or a trackpad. Pull and swipe gestures then need a button as an alternative. */
export const hasFinePointer = (): boolean => query?.matches ?? false;

/** Calls `listener` when a mouse moves with no button held. Touches are ignored. */
export function onPointerMove(listener: () => void): Unsubscribe {
  let last = '';
  const onMove = ({ pointerType, buttons, clientX, clientY }: PointerEvent) => {
    // Ignores a resting mouse, for which browsers send `pointermove` when the content under it changes.
    const place = `${clientX},${clientY}`;
    if (pointerType !== 'touch' && buttons === 0 && place !== last) listener();
    last = place;
  };
  addEventListener('pointermove', onMove);
  return () => removeEventListener('pointermove', onMove);
}

/** Hides the mouse pointer during playback, or shows it again. */
export function setPointerHidden(hidden: boolean): void {
  document.documentElement.classList.toggle('no-pointer', hidden);
}

/** Call this at the end of a drag. Releasing the mouse would otherwise click the control that moved with it. */
export function ignoreClickOfRelease(): void {
  const refuse = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('click', refuse, true);
  setTimeout(() => removeEventListener('click', refuse, true));
}
