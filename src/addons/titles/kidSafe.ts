import type { CatalogItem, CatalogRow } from '../addonTypes';
import { genresOf } from '../catalogs/catalogChoices';

/** What catalogues are asked for on a kid's profile, by type. */
const KID_SAFE_CATALOG_GENRES: Readonly<Record<string, readonly string[] | undefined>> = {
  movie: ['Family', 'Animation'],
  series: ['Kids', 'Family', 'Animation'],
};

const KID_SAFE_GENRES = ['animation', 'family', 'kids', 'children'];
/** "Young Adult" is for the young. */
const KID_UNSAFE_GENRES = ['horror', 'thriller', 'crime', 'war', '(?<!young\\W)adult', 'erotica'];
const KID_UNSAFE_TERMS = [
  'serial killer',
  'slasher',
  'erotic',
  'erotica',
  'porn',
  'pornographic',
  'xxx',
  'sex',
  'rape',
  'incest',
  'bestiality',
  'drug cartel',
  'graphic violence',
  'torture',
  'murder',
];

/** Whole words and phrases: "sex" is no part of Essex. */
const wordsOf = (terms: readonly string[]) => new RegExp(`(?<!\\w)(?:${terms.join('|')})(?!\\w)`, 'i');

const UNSAFE_WORDS = wordsOf(KID_UNSAFE_TERMS);
// Add-ons and servers join genres and qualify them, as in "War & Politics" or "Psychological Horror".
const UNSAFE_GENRE = wordsOf(KID_UNSAFE_GENRES);
const SAFE_GENRE = wordsOf(KID_SAFE_GENRES);

export const isKidGenre = (genre: string): boolean => SAFE_GENRE.test(genre) && !UNSAFE_GENRE.test(genre);

/** Those of a catalogue's own genres that are for kids. The shortest name is the plainest one. */
export function kidGenresOf(type: string, genreOptions: readonly string[]): string[] {
  const options = genreOptions.filter((option) => !UNSAFE_GENRE.test(option)).sort((a, b) => a.length - b.length);
  const found = (KID_SAFE_CATALOG_GENRES[type] ?? []).map((genre) =>
    options.find((name) => wordsOf([genre]).test(name)),
  );
  return [...new Set(found)].filter((name) => name !== undefined);
}

/** Without the genres of which a kid would see nothing, and without catalogues that ask for one and have no other. */
export const kidSafeRows = (rows: readonly CatalogRow[]): CatalogRow[] =>
  rows.flatMap((row) => {
    const genreOptions = row.genreOptions.filter((option) => !UNSAFE_GENRE.test(option));
    const hasLostAll = genreOptions.length === 0 && row.genreOptions.length > 0;
    return hasLostAll && row.requiredExtras.includes('genre') ? [] : [{ ...row, genreOptions }];
  });

interface KidSafeFacts {
  genres?: readonly string[] | null | undefined;
  name?: string | null | undefined;
  description?: string | null | undefined;
}

/** A title that says nothing bad about itself is safe, also one without genres. */
export function isKidSafeMeta({ genres, name, description }: KidSafeFacts): boolean {
  if (genres?.some((genre) => UNSAFE_GENRE.test(genre))) return false;
  return !UNSAFE_WORDS.test(`${name ?? ''} ${description ?? ''}`);
}

/** The older form of the genres counts here too. */
export const kidSafeItems = <Item extends Pick<CatalogItem, 'genres' | 'genre' | 'name' | 'description'>>(
  items: readonly Item[],
): Item[] => items.filter((item) => isKidSafeMeta({ ...item, genres: genresOf(item) }));
