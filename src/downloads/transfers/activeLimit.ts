// The companion loads this file too, so it must not import anything.

export const MAX_ACTIVE_DOWNLOADS = 2;
