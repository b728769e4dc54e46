import { libraryAt, type Title } from './library';

export interface Playable {
  /** The film's name in URLs: letters, digits and dashes. */
  key: string;
  title: Title;
  season?: number;
  episode?: number;
  seconds: number;
  /** As in release names: "Neon.Harbor.2026", "Small.Hours.S03E02". */
  releaseName: string;
}

function dotted(name: string): string {
  return name
    .normalize('NFKD')
    .replace(/[^A-Za-z0-9 ]+/g, '')
    .replaceAll(' ', '.');
}

/**
 * The film or episode with an ID of the add-on protocol: "tt9910001", "tt9920001:4:2" or "kitsu:990007:15". Null if it
 * is unknown or not released yet.
 */
export function playable(id: string, now: number): Playable | null {
  const titles = libraryAt(now);
  const [scheme, number, count] = id.split(':');
  if (scheme === 'kitsu') {
    const anime = titles.find((title) => String(title.kitsuId) === number);
    const episode = anime?.episodes.filter((candidate) => candidate.season > 0)[Number(count) - 1];
    return anime && episode ? playable(`${anime.id}:${episode.season}:${episode.episode}`, now) : null;
  }
  const title = titles.find((candidate) => candidate.id === scheme);
  if (!title) return null;
  const seconds = title.runtime * 60;
  if (title.type === 'movie') {
    return { key: title.id, title, seconds, releaseName: `${dotted(title.name)}.${title.year}` };
  }
  const episode = title.episodes.find(
    (candidate) => candidate.season === Number(number) && candidate.episode === Number(count),
  );
  if (!episode || Date.parse(episode.released) > now) return null;
  const part = `S${String(episode.season).padStart(2, '0')}E${String(episode.episode).padStart(2, '0')}`;
  return {
    key: `${title.id}-${part.toLowerCase()}`,
    title,
    season: episode.season,
    episode: episode.episode,
    seconds,
    releaseName: `${dotted(title.name)}.${part}`,
  };
}
