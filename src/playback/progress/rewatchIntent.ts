/** What the user chose to watch again. Kept until its playback starts. */
interface RewatchIntent {
  imdbId: string;
  season: number | null;
  episode: number | null;
  atMs: number;
}

const REWATCH_WINDOW_MS = 30 * 60 * 1000;

let intent: RewatchIntent | null = null;

export function setRewatchIntent(
  imdbId: string,
  season: number | null,
  episode: number | null,
  atMs = Date.now(),
): void {
  intent = { imdbId, season, episode, atMs };
}

export function clearRewatchIntent(): void {
  intent = null;
}

/** Whether this playback is the intended rewatch. Clears the intent, unless `imdbId` is missing. */
export function consumeRewatchIntent(
  imdbId: string | null | undefined,
  season?: number | null,
  episode?: number | null,
  now = Date.now(),
): boolean {
  if (!imdbId) return false;
  const taken = intent;
  intent = null;
  return (
    taken?.imdbId === imdbId &&
    taken.season === (season ?? null) &&
    taken.episode === (episode ?? null) &&
    now - taken.atMs <= REWATCH_WINDOW_MS
  );
}
