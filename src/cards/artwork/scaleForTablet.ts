import { TABLET_UI_SCALE } from '#/ui/layout/tabletUiScale';

/** Scales a calculated size for tablets, as style sheets do by themselves with font sizes and spacings. */
export const scaleForTablet = (units: number): number => Math.round(units * TABLET_UI_SCALE);
