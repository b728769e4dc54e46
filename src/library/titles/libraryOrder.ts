import { parseTime } from '#/core/values/times';

type Compare = (a: string, b: string) => number;

/** Ignores case and accents. */
function titleComparison(locale?: string): Compare {
  const options = { sensitivity: 'base' } as const;
  let compare: Compare | undefined;
  function make(): Compare {
    try {
      return new Intl.Collator(locale, options).compare;
    } catch {
      // Some engines have no Intl.Collator.
      return (a, b) => a.localeCompare(b, locale, options);
    }
  }
  return (a, b) => {
    compare ??= make();
    return compare(a, b);
  };
}

const compareTitlesEn = titleComparison('en');
export const compareTitlesDevice = titleComparison();

export const compareIds: Compare = (a, b) => Number(a > b) - Number(a < b);

/** Highest key first, then by title and id. Keys are computed once for each item, since `keyOf` may be slow. */
export function sortByLibraryOrder<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => number,
  titleOf: (item: Item) => string | null | undefined,
  idOf: (item: Item) => string,
): Item[] {
  return items
    .map((item) => ({ item, key: keyOf(item), title: titleOf(item) ?? '', id: idOf(item) }))
    .sort((a, b) => b.key - a.key || compareTitlesEn(a.title, b.title) || compareIds(a.id, b.id))
    .map(({ item }) => item);
}

/** Times in epoch milliseconds. */
interface KnownTimes {
  activity: number[];
  added: number[];
}

/** Maps `imdbId` to the times when the title was watched and added, from the history, the library and the trackers. */
export type OrderSources = ReadonlyMap<string, KnownTimes>;

/** Times as epoch milliseconds or in ISO form. */
interface TimedTitle {
  imdbId?: string | null;
  lastWatchedAt?: number | string | null;
  addedAt?: number | string | null;
}

const msOf = (time: number | string | null | undefined) => (typeof time === 'number' ? time : (parseTime(time) ?? 0));

export function collectOrderSources({
  historyLastWatched,
  library,
  trackers,
}: {
  historyLastWatched: Iterable<readonly [imdbId: string, at: number]>;
  library: readonly TimedTitle[];
  trackers: readonly (readonly TimedTitle[])[];
}): OrderSources {
  const sources = new Map<string, KnownTimes>();
  function timesOf(imdbId: string): KnownTimes {
    const times = sources.get(imdbId) ?? { activity: [], added: [] };
    sources.set(imdbId, times);
    return times;
  }
  for (const [imdbId, at] of historyLastWatched) if (imdbId) timesOf(imdbId).activity.push(at);
  for (const { imdbId, lastWatchedAt, addedAt } of [library, ...trackers].flat()) {
    if (!imdbId) continue;
    const times = timesOf(imdbId);
    times.activity.push(msOf(lastWatchedAt));
    times.added.push(msOf(addedAt));
  }
  return sources;
}

const isValid = (at: number) => Number.isFinite(at) && at > 0;

/** When a title was last watched, or else first added. */
export function libraryOrderKey({ activity, added }: KnownTimes): number {
  // Plain loops, since this runs for every title of a library.
  let lastWatched = 0;
  for (const at of activity) if (isValid(at) && at > lastWatched) lastWatched = at;
  let firstAdded = 0;
  for (const at of added) if (isValid(at) && (!firstAdded || at < firstAdded)) firstAdded = at;
  return lastWatched || firstAdded;
}

export function orderKeyFor(sources: OrderSources, { imdbId, lastWatchedAt, addedAt }: TimedTitle): number {
  const source = imdbId ? sources.get(imdbId) : undefined;
  return libraryOrderKey(source ?? { activity: [msOf(lastWatchedAt)], added: [msOf(addedAt)] });
}
