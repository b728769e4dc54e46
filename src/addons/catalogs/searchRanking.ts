import type { CatalogItem } from '../addonTypes';

/** Letters and digits of the Latin script alone, in lower case, with single blanks between the words. */
export function normalizeTitle(title: string): string {
  return title
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replaceAll('&', ' and ')
    .replace(/[^a-z\d]+/g, ' ')
    .trim();
}

interface Wording {
  words: string[];
  /** Without blanks; and the same without a leading article. */
  compact: string;
  bare: string;
}

function wordingOf(normalized: string): Wording {
  const words = normalized.split(' ');
  const hasArticle = words.length > 1 && ['the', 'a', 'an'].includes(words[0]!);
  return { words, compact: words.join(''), bare: words.slice(hasArticle ? 1 : 0).join('') };
}

export type MatchTier = 0 | 1 | 2 | 3 | 4 | 5;

/** How well a title answers what was typed: 0 is the title itself, 5 no match. */
function tierOf(query: Wording, title: string): MatchTier {
  const normalized = normalizeTitle(title);
  if (!normalized) return 5;
  const { words, compact, bare } = wordingOf(normalized);
  if (compact === query.compact || bare === query.bare) return 0;
  if (compact.startsWith(query.compact)) return 1;
  if (bare.startsWith(query.bare)) return 2;
  if (query.words.every((word) => words.includes(word))) return 3;
  return compact.includes(query.compact) ? 4 : 5;
}

export function matchTier(query: string, title: string): MatchTier {
  const normalized = normalizeTitle(query);
  return normalized ? tierOf(wordingOf(normalized), title) : 5;
}

const IMDB_ID = /^tt\d+$/;

/** The same film is often listed by several add-ons, under ids of their own. */
function imdbKey({ id, imdb_id, name = '' }: CatalogItem): string | undefined {
  const imdbId = [imdb_id, id].find((one) => one && IMDB_ID.test(one));
  return imdbId && `${imdbId}|${normalizeTitle(name)}`;
}

/**
 * One list from the answers of all catalogues: better matches first, and among equal ones the first hits of every
 * catalogue before the second hits of any. A title is listed once, in its best place.
 *
 * `dropUnmatched` says for each list whether titles without a match are left out: channel lists often answer a search
 * with everything they have. In a script that can't be compared here, every hit counts.
 */
export function rankSearchResults(
  query: string,
  lists: readonly (readonly CatalogItem[])[],
  dropUnmatched: readonly boolean[] = [],
): CatalogItem[] {
  const normalized = normalizeTitle(query);
  const wanted = normalized ? wordingOf(normalized) : undefined;
  const hits = lists.flatMap((list, listIndex) =>
    list.flatMap((item, position) => {
      const tier = wanted ? tierOf(wanted, item.name ?? '') : 0;
      const isLeftOut = !item.id || (tier === 5 && dropUnmatched[listIndex]);
      return isLeftOut ? [] : [{ item, tier, position, listIndex }];
    }),
  );
  hits.sort((a, b) => a.tier - b.tier || a.position - b.position || a.listIndex - b.listIndex);
  const seen = new Set<string>();
  return hits.flatMap(({ item }) => {
    const keys = [item.id, imdbKey(item)].filter((key) => key !== undefined);
    if (keys.some((key) => seen.has(key))) return [];
    for (const key of keys) seen.add(key);
    return [item];
  });
}
