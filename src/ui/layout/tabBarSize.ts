import { TABLET_UI_SCALE } from './tabletUiScale';

export const BAR_HEIGHT = Math.round(54 * TABLET_UI_SCALE);
/** Height of the fade-out above the bar. */
export const FADE_HEIGHT = 72;
export const MIN_INSET = 10;

/** Bottom padding of a tab's screen, so that its last item clears the bar. */
export function tabBarClearance(bottomInset: number): number {
  return FADE_HEIGHT + BAR_HEIGHT + Math.max(bottomInset, MIN_INSET) + 8;
}
