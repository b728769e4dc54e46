import { isRightToLeft } from '../device/locales';

/** A `ref` for a horizontal scroll view with no vertical scrolling around it: lets the mouse wheel scroll it. */
export function scrollSidewaysByWheel(view: unknown): (() => void) | undefined {
  const element = view as HTMLElement | null;
  if (!element) return undefined;
  const turn = ({ deltaX, deltaY }: WheelEvent) => {
    if (deltaX === 0) element.scrollLeft += isRightToLeft() ? -deltaY : deltaY;
  };
  element.addEventListener('wheel', turn, { passive: true });
  return () => element.removeEventListener('wheel', turn);
}
