/**
 * Whether this platform can download: every page has a companion for it. Separate from the engine, so that checking
 * doesn't load it.
 */
export const hasDownloadEngine: boolean = typeof document !== 'undefined';
