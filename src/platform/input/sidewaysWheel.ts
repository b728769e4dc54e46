import { isRightToLeft } from '../device/locales';

/** A `ref` that lets the mouse wheel scroll a horizontal list. Only for lists outside any vertical scroll view. */
export function scrollSidewaysByWheel(view: unknown): (() => void) | undefined {
  const element = view as HTMLElement | null;
  if (!element) return undefined;
  const turn = ({ deltaX, deltaY }: WheelEvent) => {
    if (deltaX === 0) element.scrollLeft += isRightToLeft() ? -deltaY : deltaY;
  };
  element.addEventListener('wheel', turn, { passive: true });
  return () => element.removeEventListener('wheel', turn);
}
