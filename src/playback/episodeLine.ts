import { parseNumber } from '#/core/values/numbers';

/** "S1 E2 · Pilot". A name that only repeats the episode's number is left out. */
export function playerEpisodeLine(
  season: number | string | null | undefined,
  episode: number | string | null | undefined,
  name?: string | null,
): string | null {
  const seasonNumber = parseNumber(season) ?? -1;
  const episodeNumber = parseNumber(episode) ?? -1;
  if (seasonNumber < 0 || episodeNumber < 0) return null;
  const line = `S${seasonNumber} E${episodeNumber}`;
  const title = name?.trim();
  if (!title || Number(/^(?:episode|ep)\.?\s*(\d+)$/i.exec(title)?.[1]) === episodeNumber) return line;
  return `${line} · ${title}`;
}
