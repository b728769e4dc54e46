/** As the IMDb site itself writes them. Shorter ones are found in old catalogues and stand for nothing there. */
export const isFullImdbId = (id: unknown): id is string => typeof id === 'string' && /^tt\d{7,}$/.test(id);
