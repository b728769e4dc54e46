/**
 * Checks stored subtitle preferences by type alone: a wrong type gives the caller's fallback,
 * while a stored `false` or empty text is kept.
 */
export const SUBTITLE_AUTO_SYNC_DEFAULT = true;

export function resolveSubtitlesOffByDefault(stored: unknown, fallback: boolean): boolean {
  return typeof stored === 'boolean' ? stored : fallback;
}

export function resolveSubtitleAutoSync(stored: unknown, fallback: boolean): boolean {
  return typeof stored === 'boolean' ? stored : fallback;
}

/** A language code; the empty text is "none". */
export function resolveSecondarySubtitleLanguage(stored: unknown, fallback: string): string {
  return typeof stored === 'string' ? stored.trim() : fallback;
}
