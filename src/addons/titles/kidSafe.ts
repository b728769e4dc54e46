import type { CatalogRow, TitleLink } from '../addonTypes';
import { isYearGenreCatalog } from '../catalogs/catalogChoices';
import { isMovieOrSeriesType } from './titleTypes';

/** Genres that are requested from catalogues on a kid's profile, by type. */
const KID_SAFE_CATALOG_GENRES: Readonly<Record<string, readonly string[] | undefined>> = {
  movie: ['Family', 'Animation'],
  series: ['Kids', 'Family', 'Animation'],
};

const KID_SAFE_GENRES = ['animation', 'family', 'kids', 'children'];
/** "Young Adult" is allowed. */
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

/** Matches whole words and phrases: "Essex" doesn't match "sex". */
const wordsOf = (terms: readonly string[]) => new RegExp(`(?<!\\w)(?:${terms.join('|')})(?!\\w)`, 'i');

const UNSAFE_WORDS = wordsOf(KID_UNSAFE_TERMS);
// Match a word anywhere in a genre's name, as in "War & Politics" or "Psychological Horror".
const UNSAFE_GENRE = wordsOf(KID_UNSAFE_GENRES);
const SAFE_GENRE = wordsOf(KID_SAFE_GENRES);

export const isKidGenre = (genre: string): boolean => SAFE_GENRE.test(genre) && !UNSAFE_GENRE.test(genre);

/** Harmless words in English genre names. "Adult" is only harmless in "Young Adult", see `KID_UNSAFE_GENRES`. */
const PLAIN_WORDS = new Set(
  `action adventure and anime arts biography biopic christmas comedy documentary drama fantasy fi fiction film game
  historical history holiday life magic martial mecha movie music musical mystery news of power reality romance romantic
  school sci science shoujo shounen short show slice soap space sport sports super superhero talk travel tv western young
  adult`.split(/\s+/),
);

/**
 * Whether all words of the name are known and harmless. Genres in other languages fail, since they can't be checked:
 * "Krimi" means "Crime".
 */
function isHarmlessGenre(genre: string): boolean {
  const words = genre.toLowerCase().match(/\p{L}+/gu) ?? [];
  const isUnderstood = words.length > 0 && words.every((word) => PLAIN_WORDS.has(word) || SAFE_GENRE.test(word));
  return isUnderstood && !UNSAFE_GENRE.test(genre);
}

type GenreChoice = Pick<CatalogRow, 'type' | 'genreOptions'>;

/** Whether a catalogue of films or series lists genres, not years. Others are loaded completely, then filtered. */
const namesGenres = ({ type, genreOptions }: GenreChoice): boolean =>
  isMovieOrSeriesType(type) && genreOptions.length > 0 && !isYearGenreCatalog({ genreOptions });

/**
 * The catalogue's genres that are for kids. Only these are requested. Null if the catalogue has to be loaded
 * completely. Among similar genres, the one with the shortest name is taken.
 */
export function kidGenresOf({ type, genreOptions }: GenreChoice): string[] | null {
  if (!namesGenres({ type, genreOptions })) return null;
  const options = genreOptions.filter(isKidGenre).sort((a, b) => a.length - b.length);
  const found = (KID_SAFE_CATALOG_GENRES[type] ?? []).flatMap(
    (genre) => options.find((name) => wordsOf([genre]).test(name)) ?? [],
  );
  return found.length > 0 ? [...new Set(found)] : options.slice(0, 1);
}

/** Without "war", which may be another word, as in the German "Es war einmal" ("Once upon a time"). */
const UNSAFE_NAME = wordsOf([...KID_UNSAFE_TERMS, 'porno', 'erotik', 'hentai', '18\\+', '(?<!young\\W)adults?']);

/** Whether the names of the catalogue, its type and its add-on are suitable for kids. */
export const hasKidSafeNames = ({ type, title, addonName }: CatalogRow): boolean =>
  ![type, title, addonName].some((name) => UNSAFE_NAME.test(name));

/**
 * Removes genres that are unsuitable for kids or aren't understood. If none of the others is made for kids, the
 * catalogue requires a genre, since it would be empty without one. Removes catalogues that require a genre but have
 * none left, and those with unsuitable names.
 */
export const kidSafeRows = (rows: readonly CatalogRow[]): CatalogRow[] =>
  rows.filter(hasKidSafeNames).flatMap((row) => {
    const isChecked = namesGenres(row);
    const isOffered = (option: string) =>
      isChecked ? isKidGenre(option) || isHarmlessGenre(option) : !UNSAFE_GENRE.test(option);
    const genreOptions = row.genreOptions.filter(isOffered);
    const hasNoneLeft = genreOptions.length === 0 && row.genreOptions.length > 0;
    const requiredExtras =
      isChecked && !genreOptions.some(isKidGenre) ? [...row.requiredExtras, 'genre'] : row.requiredExtras;
    return hasNoneLeft && requiredExtras.includes('genre') ? [] : [{ ...row, genreOptions, requiredExtras }];
  });

interface KidSafeInfo {
  genres?: readonly string[] | null;
  /** Older form of `genres`. */
  genre?: readonly string[];
  /** Some add-ons list the genres only here. */
  links?: readonly TitleLink[];
  name?: string | null;
  description?: string | null;
}

function genresIn({ genres, genre, links = [] }: KidSafeInfo): string[] {
  const linked = links.filter(({ category }) => /^genres?$/i.test(category ?? '')).map(({ name }) => name ?? '');
  return [...(genres ?? []), ...(genre ?? []), ...linked].filter((name) => name.trim());
}

/** Whether genres, name and description have nothing unsuitable for kids. Titles without genres pass. */
export function isKidSafeMeta(info: KidSafeInfo): boolean {
  if (genresIn(info).some((genre) => UNSAFE_GENRE.test(genre))) return false;
  return !UNSAFE_WORDS.test(`${info.name ?? ''} ${info.description ?? ''}`);
}

/** Whether all genres of the title are understood. Many lists have no genres, or have them in another language. */
export function hasKnownGenres(item: KidSafeInfo): boolean {
  const genres = genresIn(item);
  return genres.length > 0 && genres.every((genre) => isKidGenre(genre) || isHarmlessGenre(genre));
}

/**
 * Whether a title is blocked for kids, judged by all `records` of it. Null if its genres aren't understood, for
 * instance in another language.
 */
export function kidBlockOf(records: readonly KidSafeInfo[]): boolean | null {
  if (!records.every(isKidSafeMeta)) return true;
  const genres = records.flatMap(genresIn);
  return genres.length === 0 || genres.some(isKidGenre) || records.some(hasKnownGenres) ? false : null;
}
