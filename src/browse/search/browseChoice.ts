import type { CatalogRow } from '#/addons/addonTypes';
import { availableCatalogTypes, defaultGenreForCatalog, isYearGenreCatalog } from '#/addons/catalogs/catalogChoices';
import { carryGenre } from '#/addons/catalogs/catalogPaging';

/** The user's choices. An empty string means none. */
export interface BrowseChoice {
  type: string;
  rowKey: string;
  genre: string;
  /** The genre chosen for a catalogue that can't be requested by genre. Only filters the titles that have loaded. */
  localGenre: string;
}

/**
 * "discover" is the Search tab, which always offers films and series, and may show no titles until the user chooses a
 * genre. "catalog" is a catalogue's own screen, which shows titles at once.
 */
export type BrowseScreen = 'discover' | 'catalog';

interface BrowseSelection {
  types: string[];
  type: string;
  rowsOfType: CatalogRow[];
  row: CatalogRow | undefined;
  genre: string;
  isGenreSelectable: boolean;
  isGenreRequired: boolean;
  hasYears: boolean;
  /** The catalogue requires a genre, and none is chosen. */
  needsChoice: boolean;
  /** The chosen year. Loaded titles are filtered by it again, since add-ons may return other years. */
  year: string;
}

const USUAL_TYPES = ['movie', 'series'];

function genreOf(row: CatalogRow, chosen: string, screen: BrowseScreen): string {
  if (screen === 'catalog') return carryGenre(row, chosen) || defaultGenreForCatalog(row);
  return chosen || (USUAL_TYPES.includes(row.type) ? '' : defaultGenreForCatalog(row));
}

/** Applies a choice to the available catalogues. */
export function selectionOf(rows: readonly CatalogRow[], choice: BrowseChoice, screen: BrowseScreen): BrowseSelection {
  const offered = availableCatalogTypes(rows);
  const types = screen === 'discover' ? [...new Set([...USUAL_TYPES, ...offered])] : offered;
  const chosenRow = rows.find(({ key }) => key === choice.rowKey);
  const type = types.includes(choice.type) ? choice.type : (chosenRow?.type ?? types[0] ?? '');
  const rowsOfType = rows.filter((row) => row.type === type);
  const row = chosenRow?.type === type ? chosenRow : rowsOfType[0];
  const genre = row ? genreOf(row, choice.genre, screen) : '';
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
    needsChoice: screen === 'discover' && isGenreRequired && !genre,
    year: screen === 'catalog' && hasYears ? genre : '',
  };
}

/** The choice after switching to another catalogue. Keeps the genre if the new catalogue has it. */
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
