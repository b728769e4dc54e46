import type { Unsubscribe } from '#/platform/subscription';

const query = typeof matchMedia === 'undefined' ? null : matchMedia('(hover: hover) and (pointer: fine)');

/** Whether there is a mouse or a trackpad, for which pull and swipe gestures need a button. */
export const hasFinePointer = (): boolean => query?.matches ?? false;

/** Calls `listener` when a mouse moves with no button held. Touches are ignored. */
export function onPointerMove(listener: () => void): Unsubscribe {
  let last = '';
  const onMove = ({ pointerType, buttons, clientX, clientY }: PointerEvent) => {
    // Browsers also send `pointermove` for a resting mouse when the content under it changes.
    const place = `${clientX},${clientY}`;
    if (pointerType !== 'touch' && buttons === 0 && place !== last) listener();
    last = place;
  };
  addEventListener('pointermove', onMove);
  return () => removeEventListener('pointermove', onMove);
}

/** Hides the mouse pointer during playback, or shows it again. */
export function hidePointer(hidden: boolean): void {
  document.documentElement.classList.toggle('no-pointer', hidden);
}

/** For the end of a drag: a control that moved with the mouse would be clicked by the release. */
export function ignoreClickOfRelease(): void {
  const refuse = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('click', refuse, true);
  setTimeout(() => removeEventListener('click', refuse, true));
}
