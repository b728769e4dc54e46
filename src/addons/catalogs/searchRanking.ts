import type { CatalogItem } from '../addonTypes';

/** Accents, and the vowel signs of Arabic and Hebrew, which are rarely typed. */
const LEFT_OUT = /[\u0300-\u036f\u0591-\u05c7\u0610-\u061a\u0640\u064b-\u065f\u0670]/g;
/** Letters that many keyboards don't have, and what is typed instead. */
const TYPED_AS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ð: 'd', þ: 'th', ı: 'i' };

/** Returns letters and digits of any script in lower case, with single spaces between words. */
function normalizeTitle(title: string): string {
  // Titles in plain ASCII skip the slow normalisation, since there are thousands to compare.
  const plain = /[^ -~]/.test(title) ? title.normalize('NFKD').replace(LEFT_OUT, '') : title;
  return plain
    .toLowerCase()
    .replaceAll('&', ' and ')
    .replace(/[ßæœøłđðþı]/g, (letter) => TYPED_AS[letter]!)
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();
}

interface Wording {
  words: string[];
  /** The `words`, joined without spaces. */
  compact: string;
  /** Like `compact`, without a leading article. */
  bare: string;
}

function wordingOf(normalized: string): Wording {
  const words = normalized.split(' ');
  const hasArticle = words.length > 1 && ['the', 'a', 'an'].includes(words[0]!);
  return { words, compact: words.join(''), bare: words.slice(hasArticle ? 1 : 0).join('') };
}

type MatchTier = 0 | 1 | 2 | 3 | 4 | 5;

/** How well a normalised title matches the query: 0 is an exact match, 5 is none. */
function tierOf(query: Wording, title: string): MatchTier {
  if (!title) return 5;
  const { words, compact, bare } = wordingOf(title);
  if (compact === query.compact || bare === query.bare) return 0;
  if (compact.startsWith(query.compact)) return 1;
  if (bare.startsWith(query.bare)) return 2;
  if (query.words.every((word) => words.includes(word))) return 3;
  return compact.includes(query.compact) ? 4 : 5;
}

const hasLatin = (normalized: string): boolean => /[a-z]/.test(normalized);
const isOtherScript = (normalized: string): boolean => /\p{L}/u.test(normalized) && !hasLatin(normalized);

const IMDB_ID = /^tt\d+$/;

export const imdbIdOf = ({ imdb_id, id }: CatalogItem): string | undefined =>
  [imdb_id, id].find((one) => one && IMDB_ID.test(one)) ?? undefined;

/**
 * A key for finding duplicates with different `id`s, since some add-ons use ids of their own. Includes the name, since an
 * anime's seasons share the IMDb id of their series.
 */
export function imdbKey(item: CatalogItem, title = normalizeTitle(item.name ?? '')): string | undefined {
  const imdbId = imdbIdOf(item);
  return imdbId && `${imdbId}|${title}`;
}

/**
 * Merges the results of all catalogues: better matches first, and equal ones by their position in their catalogue. A
 * title is listed once, at its best position.
 *
 * `dropsUnmatched` tells whether a title is left out if it doesn't match, since channel lists often respond to a search
 * with all their channels. If the query is in a non-Latin script, titles in Latin letters are kept, since they may be
 * translations.
 */
export function rankSearchResults(
  query: string,
  lists: readonly (readonly CatalogItem[])[],
  dropsUnmatched: (item: CatalogItem, listIndex: number) => boolean = () => false,
): CatalogItem[] {
  const normalized = normalizeTitle(query);
  const wanted = normalized ? wordingOf(normalized) : undefined;
  const findsTranslations = isOtherScript(normalized);
  const hits = lists.flatMap((list, listIndex) =>
    list.flatMap((item, position) => {
      const title = normalizeTitle(item.name ?? '');
      const tier = wanted ? tierOf(wanted, title) : 0;
      const isUnmatched = tier === 5 && !(findsTranslations && hasLatin(title));
      const isLeftOut = !item.id || (isUnmatched && dropsUnmatched(item, listIndex));
      return isLeftOut ? [] : [{ item, title, tier, position, listIndex }];
    }),
  );
  hits.sort((a, b) => a.tier - b.tier || a.position - b.position || a.listIndex - b.listIndex);
  const seen = new Set<string>();
  return hits.flatMap(({ item, title }) => {
    const keys = [item.id, imdbKey(item, title)].filter((key) => key !== undefined);
    if (keys.some((key) => seen.has(key))) return [];
    for (const key of keys) seen.add(key);
    return [item];
  });
}
