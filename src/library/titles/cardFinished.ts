/*
 * Decides whether a catalogue card counts as finished by matching its ids against a set of
 * finished ids. The IMDb id comes from the card's fields, then its links, and last from an id
 * resolved elsewhere.
 */
import type { TitleLink } from '#/addons/addonTypes';
import { isFullImdbId } from './fullImdbId';

/** A card's film or series. Catalogues put the IMDb id into different fields. */
export interface FinishableCard {
  id: string;
  type?: string;
  imdb_id?: unknown;
  imdbId?: unknown;
  behaviorHints?: { [hint: string]: unknown };
  links?: readonly TitleLink[];
}

const TITLE_PAGE = /imdb\.com\/title\/(tt\d{7,})/i;

function imdbIdFromLinks(links: unknown): string | null {
  for (const link of Array.isArray(links) ? links : []) {
    const { category, url } = (link ?? {}) as Record<string, unknown>;
    // A link without a text category is still tried; only a different category rules it out.
    const isOfImdb = typeof category !== 'string' || category.toLowerCase() === 'imdb';
    const [, imdbId] = (isOfImdb && typeof url === 'string' && TITLE_PAGE.exec(url)) || [];
    if (imdbId) return imdbId.toLowerCase();
  }
  return null;
}

export function cardImdbId({ id, imdb_id, imdbId, behaviorHints, links }: FinishableCard): string | null {
  const hints = behaviorHints ?? {};
  return [id, imdb_id, imdbId, hints.imdb_id, hints.imdbId].find(isFullImdbId) ?? imdbIdFromLinks(links);
}

/** Whether the backend has to be asked for the card's IMDb id, as for "kitsu:42". */
export function needsImdbResolve(card: FinishableCard): boolean {
  const colon = card.id.indexOf(':');
  // Both sides of the colon need text: "kitsu:42" passes, while ":42" and "kitsu:" don't.
  const isCatalogueId = colon > 0 && colon < card.id.length - 1 && !/^mediaserver:/i.test(card.id);
  return isCatalogueId && cardImdbId(card) === null;
}

export function isCardFinished(
  finished: ReadonlySet<string>,
  card: FinishableCard,
  resolvedId?: string | null,
): boolean {
  if (finished.size === 0) return false;
  const imdbId = cardImdbId(card) ?? (isFullImdbId(resolvedId) ? resolvedId : null);
  // The card's own id counts too, even if it isn't an IMDb id.
  return finished.has(card.id) || (imdbId !== null && finished.has(imdbId));
}
