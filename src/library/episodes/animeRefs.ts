export const ANIME_NAMESPACES = ['kitsu', 'mal', 'anilist', 'anidb'] as const;

export type AnimeNamespace = (typeof ANIME_NAMESPACES)[number];

/** An episode as an anime catalogue numbers it: from 1 within each entry. */
export interface AnimeRef {
  ns: AnimeNamespace;
  /** Digits. */
  id: string;
  episode: number;
}

const REF = new RegExp(`^(${ANIME_NAMESPACES.join('|')}):(\\d{1,10}):(\\d{1,5})$`);

export const encodeAnimeRef = (ref: AnimeRef | undefined): string | undefined =>
  ref && `${ref.ns}:${ref.id}:${ref.episode}`;

export function parseAnimeRef(text: unknown): AnimeRef | undefined {
  const [, ns, id, episode] = (typeof text === 'string' && REF.exec(text)) || [];
  return id && Number(episode) >= 1 ? { ns: ns as AnimeNamespace, id, episode: Number(episode) } : undefined;
}
