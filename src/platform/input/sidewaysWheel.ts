import { isRightToLeft } from '../device/locales';

/** As the `ref` of a sideways scroll view with nothing to scroll behind it: a mouse's wheel then moves it. */
export function scrollSidewaysByWheel(view: unknown): (() => void) | undefined {
  const element = view as HTMLElement | null;
  if (!element) return undefined;
  const turn = ({ deltaX, deltaY }: WheelEvent) => {
    if (deltaX === 0) element.scrollLeft += isRightToLeft() ? -deltaY : deltaY;
  };
  element.addEventListener('wheel', turn, { passive: true });
  return () => element.removeEventListener('wheel', turn);
}
