import type { CatalogItem } from '../addonTypes';
import { genresOf } from '../catalogs/catalogChoices';

/** What catalogues are asked for on a kid's profile, by type. */
export const KID_SAFE_CATALOG_GENRES: Readonly<Record<string, readonly string[] | undefined>> = {
  movie: ['Family', 'Animation'],
  series: ['Kids', 'Family', 'Animation'],
};

export const KID_SAFE_GENRES = ['animation', 'family', 'kids', 'children'];
const KID_UNSAFE_GENRES = ['horror', 'thriller', 'crime', 'war', 'adult', 'erotica'];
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
const UNSAFE_WORDS = new RegExp(`(?<!\\w)(?:${KID_UNSAFE_TERMS.join('|')})(?!\\w)`, 'i');

interface KidSafeFacts {
  genres?: readonly string[] | null | undefined;
  name?: string | null | undefined;
  description?: string | null | undefined;
}

/** A title that says nothing bad about itself is safe, also one without genres. */
export function isKidSafeMeta({ genres, name, description }: KidSafeFacts): boolean {
  if (genres?.some((genre) => KID_UNSAFE_GENRES.includes(genre.toLowerCase()))) return false;
  return !UNSAFE_WORDS.test(`${name ?? ''} ${description ?? ''}`);
}

/** The older form of the genres counts here too. */
export const kidSafeItems = <Item extends Pick<CatalogItem, 'genres' | 'genre' | 'name' | 'description'>>(
  items: readonly Item[],
): Item[] => items.filter((item) => isKidSafeMeta({ ...item, genres: genresOf(item) }));
