import { isAnimeCatalogId } from '../episodes/animeRefs';
import { isFullImdbId } from '../titles/fullImdbId';

interface LinkedItem {
  imdbId?: string | null;
  simklId?: unknown;
  linkback?: string | null;
}

interface LinkbackQuery {
  /** The id that the title was opened under. */
  catalogId?: string | null;
  trackingImdbId?: string | null;
  /** The Simkl id of an anime catalogue's entry. */
  animeSimklId?: number | null;
}

type Items = readonly LinkedItem[] | null | undefined;

/** The URL of the title's page on the tracker, if the tracker's lists contain the title. */
export function trackerLinkbackByImdb(items: Items, { trackingImdbId, catalogId }: LinkbackQuery): string | undefined {
  const imdbId = [trackingImdbId, catalogId].find(isFullImdbId);
  return (imdbId && items?.find((item) => item.imdbId === imdbId)?.linkback) || undefined;
}

/** The URL of the title's page on Simkl. Anime are found by their Simkl id, since each season has a page of its own. */
export function simklLinkbackFor(items: Items, query: LinkbackQuery): string | undefined {
  const { catalogId, animeSimklId } = query;
  if (!isAnimeCatalogId(catalogId)) return trackerLinkbackByImdb(items, query);
  if (typeof animeSimklId !== 'number') return undefined;
  return items?.find(({ simklId }) => simklId === animeSimklId)?.linkback || undefined;
}
