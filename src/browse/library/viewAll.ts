/*
 * Filters and sorts the entries of a "View all" list, and works out how many cards fit in a row.
 * The last card needs no gap after it, so one gap is added to the width: 470 with cards of 150 and
 * gaps of 10 gives 480 / 160 = 3.
 */
import { message } from '#/i18n/messages';
import { compareIds, compareTitlesDevice } from '#/library/titles/libraryOrder';

export const VIEW_ALL_SORTS = {
  default: message('Default'),
  lastWatched: message('Last watched'),
  dateAdded: message('Date added'),
  title: message('Title'),
} as const;
export const VIEW_ALL_TYPES = { all: message('All'), movie: message('Movies'), series: message('Series') } as const;

export type ViewAllSort = keyof typeof VIEW_ALL_SORTS;

export interface ViewAllEntry<Item> {
  key: string;
  type: string;
  title: string;
  /** Epoch milliseconds, like `lastWatchedAt`. */
  addedAt: number;
  lastWatchedAt: number;
  item: Item;
}

type Compare = (a: ViewAllEntry<unknown>, b: ViewAllEntry<unknown>) => number;

/**
 * Times sort newest first. 'default' has no comparer, since it keeps the order of the input.
 */
const ORDERS: Record<Exclude<ViewAllSort, 'default'>, Compare> = {
  lastWatched: (a, b) => b.lastWatchedAt - a.lastWatchedAt,
  dateAdded: (a, b) => b.addedAt - a.addedAt,
  title: (a, b) => compareTitlesDevice(a.title, b.title),
};

export function arrangeViewAll<Item>(
  entries: readonly ViewAllEntry<Item>[],
  sort: ViewAllSort,
  type: string,
): ViewAllEntry<Item>[] {
  const kept = entries.filter((entry) => type === 'all' || entry.type === type);
  // `filter` has made a new array, so sorting in place leaves `entries` untouched. Ties are
  // settled by key.
  return sort === 'default' ? kept : kept.sort((a, b) => ORDERS[sort](a, b) || compareIds(a.key, b.key));
}

/** How many cards of a row are fully visible. Longer rows offer "View all". */
export const visibleCardCount = (available: number, cardWidth: number, gap: number): number =>
  cardWidth > 0 ? Math.max(1, Math.floor((available + gap) / (cardWidth + gap))) : 1;
