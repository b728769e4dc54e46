export const MAX_RESPONSE_BYTES = 5_242_880;
export const APP_HEADERS = { 'User-Agent': 'Kinzo/2.0' };

// How long an add-on is waited for, in milliseconds, and when it is asked again.

/** Somebody has just entered its address, and looks on. */
export const MANIFEST_TIMEOUT_MS = 10_000;
/** Its rows alone wait for it. */
export const CATALOG_TIMEOUT_MS = 15_000;
/** A title's whole page waits, and others may know the title too. */
export const META_TIMEOUT_MS = 6000;
/** More for those that the user has put first, once another has answered. */
export const META_GRACE_MS = 700;
/** Many search elsewhere first, and the list shows what the others have found meanwhile. */
export const STREAMS_TIMEOUT_MS = 25_000;
/** A host that has only stumbled soon answers. */
export const STREAMS_RETRY_DELAYS_MS = [500, 1500];
/** In the lobby of a party, where people wait for each other anyway, those that did not answer are asked again by themselves. */
export const LOBBY_RETRY_DELAYS_MS = [5000, 15_000, 45_000];
/** The list calls it slow, and after a failure that took so long it is not asked again. */
export const ADDON_SLOW_MS = 5000;
/** The film plays meanwhile. */
export const SUBTITLES_TIMEOUT_MS = 15_000;
