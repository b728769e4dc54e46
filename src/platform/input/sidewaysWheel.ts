import { isRightToLeft } from '../device/locales';

/** A `ref` that lets the mouse wheel scroll a horizontal list. Only for lists outside any vertical scroll view. */
export function scrollSidewaysByWheel(view: unknown): (() => void) | undefined {
  const element = view as HTMLElement | null;
  if (!element) return undefined;
  const turn = (event: WheelEvent) => {
    const { deltaX, deltaY } = event;
    if (deltaX === 0) element.scrollLeft += isRightToLeft() ? -deltaY : deltaY;
    // Otherwise the screen's list would scroll, too.
    if (element.scrollWidth > element.clientWidth) event.stopPropagation();
  };
  element.addEventListener('wheel', turn, { passive: true });
  return () => element.removeEventListener('wheel', turn);
}
