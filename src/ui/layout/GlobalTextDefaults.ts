import { setTextFont } from '#/platform/views/textDefaults';

export const APP_FONT_FAMILY = 'Figtree';

setTextFont(APP_FONT_FAMILY);
