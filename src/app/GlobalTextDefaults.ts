/*
 * Sets the default text font as a side effect of being imported.
 */
import { setTextFont } from '#/platform/textDefaults';

export const APP_FONT_FAMILY = 'Figtree';

setTextFont(APP_FONT_FAMILY);
