import { setTextFont } from '#/platform/views/text/textDefaults';

export const APP_FONT_FAMILY = 'Figtree';

setTextFont(APP_FONT_FAMILY);
