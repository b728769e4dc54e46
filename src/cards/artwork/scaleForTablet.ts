import { TABLET_UI_SCALE } from '#/ui/layout/tabletUiScale';

/** What becomes of a font size or spacing of a style sheet on this device, for what is reckoned outside of one. */
export const scaleForTablet = (units: number): number => Math.round(units * TABLET_UI_SCALE);
