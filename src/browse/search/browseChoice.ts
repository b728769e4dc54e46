import type { CatalogRow } from '#/addons/addonTypes';
import { availableCatalogTypes, defaultGenreForCatalog, isYearGenreCatalog } from '#/addons/catalogs/catalogChoices';
import { carryGenre } from '#/addons/catalogs/catalogPaging';

/** What the user has picked. An empty text is no choice. */
export interface BrowseChoice {
  type: string;
  rowKey: string;
  genre: string;
  /** Filters what is loaded, for a catalogue that can't be asked for a genre. */
  localGenre: string;
}

/** The Search tab always offers films and series and waits for a genre; a catalogue's own screen shows titles at once. */
export type BrowsePlace = 'discover' | 'catalog';

interface BrowseSelection {
  types: string[];
  type: string;
  rowsOfType: CatalogRow[];
  row: CatalogRow | undefined;
  genre: string;
  isGenreSelectable: boolean;
  isGenreRequired: boolean;
  hasYears: boolean;
  /** Nothing can be asked for until a genre is picked. */
  needsChoice: boolean;
  /** Add-ons filter loosely by year, so their pages are checked against this one. */
  year: string;
}

const USUAL_TYPES = ['movie', 'series'];

function genreOf(row: CatalogRow, chosen: string, place: BrowsePlace): string {
  if (place === 'catalog') return carryGenre(row, chosen) || defaultGenreForCatalog(row);
  return chosen || (USUAL_TYPES.includes(row.type) ? '' : defaultGenreForCatalog(row));
}

/** What a choice comes to among the catalogues that there are. */
export function selectionOf(rows: readonly CatalogRow[], choice: BrowseChoice, place: BrowsePlace): BrowseSelection {
  const offered = availableCatalogTypes(rows);
  const types = place === 'discover' ? [...new Set([...USUAL_TYPES, ...offered])] : offered;
  const chosenRow = rows.find(({ key }) => key === choice.rowKey);
  const type = types.includes(choice.type) ? choice.type : (chosenRow?.type ?? types[0] ?? '');
  const rowsOfType = rows.filter((row) => row.type === type);
  const row = chosenRow?.type === type ? chosenRow : rowsOfType[0];
  const genre = row ? genreOf(row, choice.genre, place) : '';
  const isGenreRequired = !!row?.requiredExtras.includes('genre');
  const hasYears = !!row && isYearGenreCatalog(row);
  return {
    types,
    type,
    rowsOfType,
    row,
    genre,
    isGenreRequired,
    hasYears,
    isGenreSelectable: !!row?.supportsGenre && row.genreOptions.length > 0,
    needsChoice: place === 'discover' && isGenreRequired && !genre,
    year: place === 'catalog' && hasYears ? genre : '',
  };
}

/** Going on to another catalogue keeps the genre where that one has it too. */
export function choiceAfter(
  from: BrowseSelection,
  localGenre: string,
  type: string,
  row: CatalogRow | undefined,
): BrowseChoice {
  const staysLocal = !!row && !row.supportsGenre && !!from.row && !from.row.supportsGenre;
  return {
    type,
    rowKey: row?.key ?? '',
    genre: row?.supportsGenre ? carryGenre(row, from.genre) : '',
    localGenre: staysLocal ? localGenre : '',
  };
}
