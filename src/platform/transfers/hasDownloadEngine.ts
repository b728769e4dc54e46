/** Every page has a companion to download for it. Apart from the engine, so that asking does not load it. */
export const hasDownloadEngine: boolean = typeof document !== 'undefined';
