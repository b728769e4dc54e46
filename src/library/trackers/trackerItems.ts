import { timeOf } from '#/core/values/times';
import { type Message, message, t } from '#/i18n/messages';
import { sortByLibraryOrder } from '../titles/libraryOrder';
import type { LibraryRow } from '../titles/libraryRows';
import { TRACKER_LIST_ROWS, type TrackerListRow, type TrackerStatusRow } from './trackerRegistry';

/** A title of a tracker's lists, whichever tracker it is. */
export interface TrackerItem {
  /** Without one the title's page can't be opened. */
  imdbId: string | null;
  type: 'movie' | 'series';
  title: string | null;
  year?: number | null;
  poster?: string | null;
  /** The tracker's own word for the list. */
  status: string;
  /** Where the backend knows better than the word. What is no row of ours stands in none. */
  listRow?: string | null;
  /** ISO, like the next. */
  addedAt: string | null;
  lastWatchedAt: string | null;
  watched: boolean;
  /** The title's page on the tracker. */
  linkback: string | null;
  trackerItemId: number | null;
}

/** As a tracker's library comes: the same fields, save that each tracker has names of its own for some. */
export interface RawTrackerItem extends Partial<TrackerItem> {
  type: TrackerItem['type'];
  simklStatus?: string;
  addedToWatchlistAt?: string | null;
  simklId?: number | null;
  pindleId?: unknown;
}

/** What may be missing is there, as nothing. */
const filledIn = (raw: RawTrackerItem) => ({
  ...raw,
  imdbId: raw.imdbId ?? null,
  title: raw.title ?? null,
  lastWatchedAt: raw.lastWatchedAt ?? null,
  linkback: raw.linkback ?? null,
  watched: raw.watched === true,
});

export const simklToTrackerItem = (raw: RawTrackerItem): TrackerItem => ({
  ...filledIn(raw),
  status: raw.simklStatus ?? '',
  addedAt: raw.addedToWatchlistAt ?? null,
  trackerItemId: raw.simklId ?? null,
});

export const pindleToTrackerItem = (raw: RawTrackerItem): TrackerItem => ({
  ...filledIn(raw),
  status: typeof raw.status === 'string' ? raw.status : '',
  addedAt: raw.addedAt ?? null,
  trackerItemId: typeof raw.pindleId === 'number' ? raw.pindleId : null,
});

/** Tells a tracker's titles apart. */
export const trackerItemKey = ({ trackerItemId, imdbId, type, title }: TrackerItem): string =>
  trackerItemId !== null ? String(trackerItemId) : (imdbId ?? `${type}-${title ?? ''}`);

function rowOf(item: TrackerItem, statusRows: readonly TrackerStatusRow[]): string | undefined {
  const { listRow, status, type } = item;
  if (listRow !== undefined) return TRACKER_LIST_ROWS.find(({ rowId }) => rowId === listRow)?.rowId;
  return statusRows.find((row) => row.status === status && !(row.seriesOnly && type === 'movie'))?.rowId;
}

const NO_IDS: ReadonlySet<string> = new Set();

/** A tracker's lists as rows of the library. Titles of no row stand together, before the dropped ones. */
export function projectTrackerRows(
  items: readonly TrackerItem[],
  statusRows: readonly TrackerStatusRow[],
  inProgressIds = NO_IDS,
  /** Epoch milliseconds, like the next: when the profile itself last watched a title. */
  historyLastWatched: (item: TrackerItem) => number = () => 0,
  /** The order that all of the library shares. */
  orderKey?: (item: TrackerItem) => number,
): LibraryRow<TrackerItem>[] {
  const placed = items.map((item) => ({ item, row: rowOf(item, statusRows) }));

  function row(id: string, title: Message, { skipInProgress, sortBy }: Partial<TrackerListRow> = {}) {
    const ownKey = (item: TrackerItem) =>
      sortBy ? Math.max(timeOf(item.lastWatchedAt) ?? 0, historyLastWatched(item)) : (timeOf(item.addedAt) ?? 0);
    const isShown = ({ imdbId }: TrackerItem) => !skipInProgress || imdbId === null || !inProgressIds.has(imdbId);
    const inRow = placed.filter((entry) => (entry.row ?? 'saved') === id && isShown(entry.item));
    const sorted = sortByLibraryOrder(
      inRow.map(({ item }) => item),
      orderKey ?? ownKey,
      (item) => (orderKey ? item.title : ''),
      (item) => (orderKey ? '' : `${item.imdbId ?? ''}\n`) + trackerItemKey(item),
    );
    return { id, title: t(title), items: sorted };
  }

  return TRACKER_LIST_ROWS.flatMap((listRow) => {
    const own = row(listRow.rowId, listRow.title, listRow);
    return listRow.rowId === 'dropped' ? [row('saved', message('Other'), { skipInProgress: true }), own] : [own];
  }).filter(({ items: inRow }) => inRow.length > 0);
}
