import { TABLET_UI_SCALE } from '#/ui/layout/tabletUiScale';

/**
 * Style sheets scale font sizes and spacings on tablets. Applies the same scale to a size that is calculated elsewhere.
 */
export const scaleForTablet = (units: number): number => Math.round(units * TABLET_UI_SCALE);
