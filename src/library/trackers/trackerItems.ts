import { parseTime } from '#/core/values/times';
import { type Message, message, t } from '#/i18n/messages';
import { sortByLibraryOrder } from '../titles/libraryOrder';
import type { LibraryRow } from '../titles/libraryRows';
import { TRACKER_LIST_ROWS, type TrackerListRow, type TrackerStatusRow } from './trackerRegistry';

/** A title from the lists of any tracker. */
export interface TrackerItem {
  /** If null, the title's page can't be opened. */
  imdbId: string | null;
  type: 'movie' | 'series';
  title: string | null;
  year?: number | null;
  poster?: string | null;
  /** The tracker's own name for the list that contains the title. */
  status: string;
  /** The library row, if the backend sends one. Takes precedence over `status`; null if the title fits no row. */
  listRow?: string | null;
  /** ISO, like `lastWatchedAt`. */
  addedAt: string | null;
  lastWatchedAt: string | null;
  watched: boolean;
  /** The title's page on the tracker. */
  linkback: string | null;
  trackerItemId: number | null;
}

/** A title as the backend sends it, with each tracker's own names for some fields. */
export interface RawTrackerItem extends Partial<TrackerItem> {
  type: TrackerItem['type'];
  simklStatus?: string;
  addedToWatchlistAt?: string | null;
  simklId?: number | null;
  pindleId?: unknown;
}

const withDefaults = (raw: RawTrackerItem) => ({
  ...raw,
  imdbId: raw.imdbId ?? null,
  title: raw.title ?? null,
  lastWatchedAt: raw.lastWatchedAt ?? null,
  linkback: raw.linkback ?? null,
  watched: raw.watched === true,
});

export const simklToTrackerItem = (raw: RawTrackerItem): TrackerItem => ({
  ...withDefaults(raw),
  status: raw.simklStatus ?? '',
  addedAt: raw.addedToWatchlistAt ?? null,
  trackerItemId: raw.simklId ?? null,
});

export const pindleToTrackerItem = (raw: RawTrackerItem): TrackerItem => ({
  ...withDefaults(raw),
  status: typeof raw.status === 'string' ? raw.status : '',
  addedAt: raw.addedAt ?? null,
  trackerItemId: typeof raw.pindleId === 'number' ? raw.pindleId : null,
});

/** Unique within a tracker's lists. */
export const trackerItemKey = ({ trackerItemId, imdbId, type, title }: TrackerItem): string =>
  trackerItemId !== null ? String(trackerItemId) : (imdbId ?? `${type}-${title ?? ''}`);

function rowOf(item: TrackerItem, statusRows: readonly TrackerStatusRow[]): string | undefined {
  const { listRow, status, type } = item;
  if (listRow !== undefined) return TRACKER_LIST_ROWS.find(({ rowId }) => rowId === listRow)?.rowId;
  return statusRows.find((row) => row.status === status && !(row.seriesOnly && type === 'movie'))?.rowId;
}

const NO_IDS: ReadonlySet<string> = new Set();

/** Turns a tracker's lists into library rows. Titles that fit none are in "Other", above the row of dropped titles. */
export function projectTrackerRows(
  items: readonly TrackerItem[],
  statusRows: readonly TrackerStatusRow[],
  inProgressIds = NO_IDS,
  /** Epoch milliseconds: when the profile last watched the title. */
  historyLastWatched: (item: TrackerItem) => number = () => 0,
  /** Epoch milliseconds. Replaces each row's own order. */
  orderKey?: (item: TrackerItem) => number,
): LibraryRow<TrackerItem>[] {
  const placed = items.map((item) => ({ item, row: rowOf(item, statusRows) }));

  function row(id: string, title: Message, { skipInProgress, sortBy }: Partial<TrackerListRow> = {}) {
    const ownKey = (item: TrackerItem) =>
      sortBy ? Math.max(parseTime(item.lastWatchedAt) ?? 0, historyLastWatched(item)) : (parseTime(item.addedAt) ?? 0);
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
