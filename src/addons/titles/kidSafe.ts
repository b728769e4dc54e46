import type { CatalogRow, TitleLink } from '../addonTypes';
import { isYearGenreCatalog } from '../catalogs/catalogChoices';
import { isMovieOrSeriesType } from './titleTypes';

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

/** All that genres are called in English, word by word, besides those above. */
const PLAIN_WORDS = new Set(
  `action adventure and anime arts biography biopic christmas comedy documentary drama fantasy fi fiction film game
  historical history holiday life magic martial mecha movie music musical mystery news of power reality romance romantic
  school sci science shoujo shounen short show slice soap space sport sports super superhero talk travel tv western young
  adult`.split(/\s+/),
);

/** Whether the whole name is understood, and harmless. It may be in any language: a "Krimi" is no more for kids than crime. */
function isHarmlessGenre(genre: string): boolean {
  const words = genre.toLowerCase().match(/\p{L}+/gu) ?? [];
  const isUnderstood = words.length > 0 && words.every((word) => PLAIN_WORDS.has(word) || SAFE_GENRE.test(word));
  return isUnderstood && !UNSAFE_GENRE.test(genre);
}

type GenreChoice = Pick<CatalogRow, 'type' | 'genreOptions'>;

/** What a catalogue calls genres may be years, or it names none. Then it can only be read whole, and filtered. */
const namesGenres = ({ type, genreOptions }: GenreChoice): boolean =>
  isMovieOrSeriesType(type) && genreOptions.length > 0 && !isYearGenreCatalog({ genreOptions });

/**
 * Those of a catalogue's own genres that are for kids: it is asked for nothing else. Null for one that has to be read
 * whole. Of several names for the same the shortest is the plainest.
 */
export function kidGenresOf({ type, genreOptions }: GenreChoice): string[] | null {
  if (!namesGenres({ type, genreOptions })) return null;
  const options = genreOptions.filter(isKidGenre).sort((a, b) => a.length - b.length);
  const found = (KID_SAFE_CATALOG_GENRES[type] ?? []).flatMap(
    (genre) => options.find((name) => wordsOf([genre]).test(name)) ?? [],
  );
  return found.length > 0 ? [...new Set(found)] : options.slice(0, 1);
}

/**
 * Without the genres that are not for kids or not understood, and without catalogues that have no others. One without a
 * genre for kids shows nothing until another is picked.
 */
export const kidSafeRows = (rows: readonly CatalogRow[]): CatalogRow[] =>
  rows.flatMap((row) => {
    const isChecked = namesGenres(row);
    const isOffered = (option: string) =>
      isChecked ? isKidGenre(option) || isHarmlessGenre(option) : !UNSAFE_GENRE.test(option);
    const genreOptions = row.genreOptions.filter(isOffered);
    const hasLostAll = genreOptions.length === 0 && row.genreOptions.length > 0;
    const requiredExtras =
      isChecked && !genreOptions.some(isKidGenre) ? [...row.requiredExtras, 'genre'] : row.requiredExtras;
    return hasLostAll && requiredExtras.includes('genre') ? [] : [{ ...row, genreOptions, requiredExtras }];
  });

interface KidSafeInfo {
  genres?: readonly string[] | null | undefined;
  /** An older form of them. */
  genre?: readonly string[] | undefined;
  /** Some add-ons name the genres only as links to their lists. */
  links?: readonly TitleLink[] | undefined;
  name?: string | null | undefined;
  description?: string | null | undefined;
}

function genresIn({ genres, genre, links = [] }: KidSafeInfo): string[] {
  const linked = links.filter(({ category }) => /^genres?$/i.test(category ?? '')).map(({ name }) => name ?? '');
  return [...(genres ?? []), ...(genre ?? []), ...linked].filter((name) => name.trim());
}

/** A title that says nothing bad about itself is safe, also one without genres. */
export function isKidSafeMeta(info: KidSafeInfo): boolean {
  if (genresIn(info).some((genre) => UNSAFE_GENRE.test(genre))) return false;
  return !UNSAFE_WORDS.test(`${info.name ?? ''} ${info.description ?? ''}`);
}

/** Whether a list tells enough of a title: many name no genres, or name them in another language. */
export function saysItsGenres(item: KidSafeInfo): boolean {
  const genres = genresIn(item);
  return genres.length > 0 && genres.every((genre) => isKidGenre(genre) || isHarmlessGenre(genre));
}

/** Whether its records keep a title from kids. Null where they name genres that tell nothing, as those of other languages. */
export function kidBlockOf(records: readonly KidSafeInfo[]): boolean | null {
  if (!records.every(isKidSafeMeta)) return true;
  const genres = records.flatMap(genresIn);
  return genres.length === 0 || genres.some(isKidGenre) || records.some(saysItsGenres) ? false : null;
}
