/** IMDb ids have at least seven digits. Some old catalogues contain shorter ones, which are invalid. */
export const isFullImdbId = (id: unknown): id is string => typeof id === 'string' && /^tt\d{7,}$/.test(id);
