import type { CatalogItem } from '../addonTypes';

/** Accents, and the vowels of Arabic and Hebrew: titles are typed without them. */
const LEFT_OUT = /[\u0300-\u036f\u0591-\u05c7\u0610-\u061a\u0640\u064b-\u065f\u0670]/g;
/** Letters that many keyboards don't have. */
const TYPED_AS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ð: 'd', þ: 'th', ı: 'i' };

/** Letters and digits of any script, in lower case, with single blanks between the words. */
function normalizeTitle(title: string): string {
  // Most titles have nothing of it, and there are thousands to compare.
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
  /** Without blanks; and the same without a leading article. */
  compact: string;
  bare: string;
}

function wordingOf(normalized: string): Wording {
  const words = normalized.split(' ');
  const hasArticle = words.length > 1 && ['the', 'a', 'an'].includes(words[0]!);
  return { words, compact: words.join(''), bare: words.slice(hasArticle ? 1 : 0).join('') };
}

type MatchTier = 0 | 1 | 2 | 3 | 4 | 5;

/** How well a normalised title answers what was typed: 0 is the title itself, 5 no match. */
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

/** The same film is often listed by several add-ons, under ids of their own. */
function imdbKey({ id, imdb_id }: CatalogItem, title: string): string | undefined {
  const imdbId = [imdb_id, id].find((one) => one && IMDB_ID.test(one));
  return imdbId && `${imdbId}|${title}`;
}

/**
 * One list from the answers of all catalogues: better matches first, and among equal ones the first hits of every
 * catalogue before the second hits of any. A title is listed once, in its best place.
 *
 * `dropUnmatched` says for each list whether titles without a match are left out: channel lists often answer a search
 * with everything they have. What was typed in another script may well find a name in Latin letters.
 */
export function rankSearchResults(
  query: string,
  lists: readonly (readonly CatalogItem[])[],
  dropUnmatched: readonly boolean[] = [],
): CatalogItem[] {
  const normalized = normalizeTitle(query);
  const wanted = normalized ? wordingOf(normalized) : undefined;
  const findsTranslations = isOtherScript(normalized);
  const hits = lists.flatMap((list, listIndex) =>
    list.flatMap((item, position) => {
      const title = normalizeTitle(item.name ?? '');
      const tier = wanted ? tierOf(wanted, title) : 0;
      const isUnmatched = tier === 5 && !(findsTranslations && hasLatin(title));
      const isLeftOut = !item.id || (isUnmatched && dropUnmatched[listIndex]);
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
