import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import { catalogAddonLabelIds } from '#/addons/catalogs/catalogRows';
import type { HomeRow } from '#/cards/rows/homeRow';
import { visibleHomeRows } from '#/core/settings/values/homeRowOrder';
import { SERVER_CONTINUE_ROW_ID } from '#/mediaservers/home/serverRowIds';

/** The featured titles ("hero"), the titles in progress ("continue") or a row of titles. */
export type HomeListEntry = 'hero' | 'continue' | HomeRow;

/** Items by row key. */
export type RowItems = Readonly<Record<string, readonly CatalogItem[]>>;

const MAX_FEATURED = 5;

export const catalogHomeRows = (rows: readonly CatalogRow[], items: RowItems): HomeRow[] =>
  rows.map(({ key, title, type, catalogId, addonId, addonName }) => ({
    id: key,
    title,
    type,
    catalog: catalogId,
    addonId,
    addonName,
    items: items[key] ?? [],
  }));

/** The hero's titles: the first named ones in the first film catalogue that has any. Ignores the user's row order. */
export function featuredItems(rows: readonly Pick<CatalogRow, 'key' | 'type'>[], items: RowItems): CatalogItem[] {
  const films = rows.filter(({ type }) => type === 'movie').map(({ key }) => items[key] ?? []);
  const named = films.map((row) => row.filter(({ name }) => name?.trim()));
  return named.find((row) => row.length > 0)?.slice(0, MAX_FEATURED) ?? [];
}

interface HomeRowChoices {
  homeRowOrder: readonly string[];
  hiddenHomeRows: readonly string[];
}

/** Until the user moves a row, the media servers' titles in progress are after Kinzo's own. */
export function withServerContinuePlaced(ids: readonly string[], homeRowOrder: readonly string[]): readonly string[] {
  if (!ids.includes(SERVER_CONTINUE_ROW_ID) || homeRowOrder.includes(SERVER_CONTINUE_ROW_ID)) return ids;
  const others = ids.filter((id) => id !== SERVER_CONTINUE_ROW_ID);
  return others.toSpliced(others.indexOf('continue') + 1, 0, SERVER_CONTINUE_ROW_ID);
}

const isServerRow = ({ id }: HomeRow) => id.startsWith('mediaserver:');
const isEmpty = ({ items, continueItems = [] }: HomeRow) => items.length === 0 && continueItems.length === 0;

/** Home's entries from top to bottom, without empty rows. */
export function homeListData(rows: readonly HomeRow[], choices: HomeRowChoices): HomeListEntry[] {
  const { homeRowOrder, hiddenHomeRows } = choices;
  const byId = new Map(rows.map((row) => [row.id, row]));
  const chosen = visibleHomeRows(homeRowOrder, hiddenHomeRows, ['continue', ...byId.keys()]);
  const ids = withServerContinuePlaced(chosen, homeRowOrder);
  const visible = ids.map((id) => byId.get(id)).filter((row) => row !== undefined);
  const labelled = catalogAddonLabelIds(visible.filter((row) => !isServerRow(row)));
  const entries = ids.flatMap((id): HomeListEntry[] => {
    if (id === 'continue') return ['continue'];
    const row = byId.get(id);
    if (!row || isEmpty(row)) return [];
    return [labelled.has(row.addonId) ? { ...row, source: row.addonName } : row];
  });
  return ['hero', ...entries];
}

export const hasRows = (entries: readonly HomeListEntry[]): boolean =>
  entries.some((entry) => typeof entry !== 'string');
