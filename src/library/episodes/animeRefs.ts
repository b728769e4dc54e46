import type { AddonVideo } from '#/addons/addonTypes';

const ANIME_NAMESPACES = ['kitsu', 'mal', 'anilist', 'anidb'] as const;

type AnimeNamespace = (typeof ANIME_NAMESPACES)[number];

/** An entry of an anime catalogue: one season of a show as a rule. */
interface AnimeCatalogRef {
  ns: AnimeNamespace;
  /** Digits. */
  id: string;
}

/** An episode as an anime catalogue numbers it: from 1 within each entry. */
export interface AnimeRef extends AnimeCatalogRef {
  episode: number;
}

const namespaces = ANIME_NAMESPACES.join('|');
const REF = new RegExp(`^(${namespaces}):(\\d{1,10}):(\\d{1,5})$`);
const CATALOG_ID = new RegExp(`^(${namespaces}):(\\d{1,10})(?::|$)`, 'i');

export const encodeAnimeRef = (ref: AnimeRef | undefined): string | undefined =>
  ref && `${ref.ns}:${ref.id}:${ref.episode}`;

export function parseAnimeRef(text: unknown): AnimeRef | undefined {
  const [, ns, id, episode] = (typeof text === 'string' && REF.exec(text)) || [];
  return id && Number(episode) >= 1 ? { ns: ns as AnimeNamespace, id, episode: Number(episode) } : undefined;
}

/** An id out of an address. */
export function decodedId(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    // A plain "%" of its own.
    return id;
  }
}

/** Also of an episode's id, such as "kitsu:42:3". */
export function animeCatalogRef(catalogId: string | null | undefined): AnimeCatalogRef | undefined {
  const [, ns, id] = CATALOG_ID.exec(decodedId((catalogId ?? '').trim())) ?? [];
  return id ? { ns: ns?.toLowerCase() as AnimeNamespace, id } : undefined;
}

export const isAnimeCatalogId = (catalogId: string | null | undefined): boolean =>
  animeCatalogRef(catalogId) !== undefined;

/** By the video's own number, else by the one that its id ends in. */
export function catalogEpisodeNumber({ episode, id }: AddonVideo): number | undefined {
  if (Number.isInteger(episode) && episode! >= 1) return episode;
  const [, trailing] = /:(\d{1,5})$/.exec(id ?? '') ?? [];
  return trailing === undefined ? undefined : Number(trailing);
}

export function animeRefFor(video: AddonVideo, catalogId: string | null | undefined): AnimeRef | undefined {
  const entry = animeCatalogRef(catalogId);
  const episode = catalogEpisodeNumber(video);
  return entry && episode !== undefined ? { ...entry, episode } : undefined;
}
