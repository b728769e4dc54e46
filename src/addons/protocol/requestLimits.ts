export const MAX_RESPONSE_BYTES = 5_242_880;
export const APP_HEADERS = { 'User-Agent': 'Kinzo/2.0' };

/** Not longer, since the user has usually just entered the add-on's link and is waiting. */
export const MANIFEST_TIMEOUT_MS = 10_000;
/** Long, since only the add-on's own rows wait for it. */
export const CATALOG_TIMEOUT_MS = 15_000;
/** Short, since the title's whole page waits, and other add-ons may have the title too. */
export const META_TIMEOUT_MS = 6000;
/** After the first result, add-ons that are higher in the user's order get this much longer. */
export const META_GRACE_MS = 700;
/** After a series without episodes, other add-ons get this much longer. Short, since there may be none. */
export const EPISODES_WAIT_MS = 2500;
/** Long, since many add-ons search other sites first. The list shows the streams of other add-ons meanwhile. */
export const STREAMS_TIMEOUT_MS = 25_000;
export const STREAMS_RETRY_DELAYS_MS = [500, 1500];
/** For Home's missing rows and a watch party's lobby: an add-on on a free host may take a minute to wake up. */
export const WAKE_UP_RETRY_DELAYS_MS = [5000, 15_000, 45_000];
/** The stream list marks add-ons as slow after this time. Failures that took this long aren't retried. */
export const ADDON_SLOW_MS = 5000;
/** Long, since the film plays meanwhile. */
export const SUBTITLES_TIMEOUT_MS = 15_000;
