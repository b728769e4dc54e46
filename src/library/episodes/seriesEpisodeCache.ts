import { addonService } from '#/addons/addonService';
import type { AddonVideo } from '#/addons/addonTypes';
import { seedOf } from '#/addons/list/defaultAddonSeeds';
import { type CatalogService, catalogService } from '#/addons/titles/catalogService';
import { createSingleFlight, isFresh } from '#/core/caching';
import { type Clock, systemClock, wait } from '#/core/clock';
import { type KeyValueStorage, storage } from '#/core/storage';
import { textOrUndefined } from '#/core/values/records';
import { parseTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { titleYear } from '../items/yearAndRuntimeParsing';
import { isFullImdbId } from '../titles/fullImdbId';
import { airedEpisodeCount, seriesEndedFromStatus } from '../titles/libraryRows';
import { peekTitleMeta } from '../titles/titleMetaCache';
import { cardTitle, cardYearLine, firstAiredYear, yearFrom } from '../titles/titleText';
import { hasSeasonAndEpisode } from './episodeHelpers';
import { episodeKeyFor } from './episodeIdMapping';
import { bySeasonAndEpisode } from './markedHistoryRows';

/** Only dates and titles are stored, since the cache holds the lists of a whole library. */
type EpisodeDate = Pick<AddonVideo, 'id' | 'season' | 'episode' | 'released' | 'title'>;

interface SeriesEpisodeEntry {
  /** Empty if no add-on has listed any. */
  videos: readonly EpisodeDate[];
  /** Epoch milliseconds of the last response. */
  ts: number;
  status?: string;
  year?: number;
  name?: string;
}

const CACHE_KEY = 'kinzo.episodeCache.v1';
const MINUTE_MS = 60 * 1000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const FRESH_MS = 30 * MINUTE_MS;
const STORED_MS = 30 * DAY_MS;
const MAX_STORED = 1000;
/** Series that load at about the same time share one write, since the stored text is long. */
const SAVE_DELAY_MS = 5000;
const AT_A_TIME = 6;
/** How many lists have to load before a screen is updated, which recomputes all rows of a library. */
const UPDATE_STEP = 60;
/** Many add-ons allow only 30 requests a minute. The rest is for Home's rows and for what the user opens. */
const MAX_PER_MINUTE = 18;

interface SeriesEpisodeServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  clock: Clock;
  getMetadata: CatalogService['getMetadataOrThrow'];
  getMetadataSources: CatalogService['getMetadataSources'];
  /** Whether an add-on that lists episodes may limit the number of requests. */
  mayBeLimited(): boolean;
}

const isReadable = (entry: SeriesEpisodeEntry | null): entry is SeriesEpisodeEntry =>
  Array.isArray(entry?.videos) && typeof entry.ts === 'number';

/** The release date of undated episodes that count as released. Cards omit its year, since it is before 1900. */
const LONG_AGO = '1800-01-01';

const isDated = ({ released }: EpisodeDate): boolean => parseTime(released) !== undefined;

/**
 * Numbers the episodes as in the history: by IMDb, even if the add-on shows other numbers. Omits those of other IMDb
 * series, which have a history of their own.
 *
 * An undated episode gets the next date of its season. Without one, it may never have been made, so it doesn't count as
 * released, unless no episode has a date. The same goes for an episode 0.
 */
function episodeDates(imdbId: string, videos: readonly AddonVideo[]): EpisodeDate[] {
  const dates = videos.flatMap((video): EpisodeDate[] => {
    const { id, episodeNumber, released, name, title } = video;
    const key = episodeKeyFor(video, { titleImdbId: imdbId });
    if (key && key.imdbId !== imdbId && isFullImdbId(imdbId)) return [];
    const { season, episode = episodeNumber } = key ?? video;
    return [{ id, season, episode, released, title: name || title }];
  });
  if (!dates.some(isDated)) return dates.map((date) => ({ ...date, released: LONG_AGO }));
  let next: EpisodeDate | undefined;
  for (const date of dates.filter(hasSeasonAndEpisode).sort(bySeasonAndEpisode).reverse()) {
    if (isDated(date)) next = date;
    else if (next?.season === date.season && date.episode > 0) date.released = next.released;
  }
  return dates;
}

const hasEnded = (entry: SeriesEpisodeEntry | undefined): boolean => seriesEndedFromStatus(entry?.status) === true;

/**
 * Caches each series' episodes for half an hour, or for a day if the series has ended. Series without episodes are
 * requested again as soon as the add-ons change. `peek` also returns expired lists. All profiles share the cache.
 */
export function createSeriesEpisodeCache(services: SeriesEpisodeServices) {
  const { storage, clock, getMetadata, getMetadataSources, mayBeLimited } = services;
  let entries: Map<string, SeriesEpisodeEntry> | undefined;
  let sources = getMetadataSources();
  const share = createSingleFlight<readonly EpisodeDate[]>();
  let isSaveDue = false;
  /** The number of lists that `loadMany` is loading. */
  let loading = 0;

  function readEntries(): Map<string, SeriesEpisodeEntry> {
    if (!entries) {
      entries = new Map();
      const stored = storage.getJSON<Record<string, SeriesEpisodeEntry | null>>(CACHE_KEY) ?? {};
      for (const [imdbId, entry] of Object.entries(stored)) {
        if (isReadable(entry) && clock.now() - entry.ts <= STORED_MS) entries.set(imdbId, entry);
      }
    }
    return entries;
  }

  function save(): void {
    if (!isSaveDue) return;
    isSaveDue = false;
    const newest = [...readEntries()].sort(([, a], [, b]) => b.ts - a.ts).slice(0, MAX_STORED);
    storage.setJSON(CACHE_KEY, Object.fromEntries(newest));
  }

  async function ask(imdbId: string): Promise<readonly EpisodeDate[]> {
    const meta = await getMetadata('series', imdbId, { acceptsStale: false });
    const held = readEntries().get(imdbId);
    const videos = meta?.videos?.length ? episodeDates(imdbId, meta.videos) : (held?.videos ?? []);
    const { status, year, name } = meta
      ? { status: textOrUndefined(meta.status), year: titleYear(meta), name: textOrUndefined(meta.name) }
      : (held ?? {});
    readEntries().set(imdbId, { videos, ts: clock.now(), status, year, name });
    if (!isSaveDue) clock.after(SAVE_DELAY_MS, save);
    isSaveDue = true;
    return videos;
  }

  /** Forgets series without episodes if the add-ons have changed. */
  function checkSources(): void {
    if (sources === getMetadataSources()) return;
    sources = getMetadataSources();
    for (const [imdbId, { videos }] of readEntries()) if (videos.length === 0) readEntries().delete(imdbId);
  }

  function isOutdated(imdbId: string): boolean {
    const entry = readEntries().get(imdbId);
    const freshMs = entry?.videos.length && hasEnded(entry) ? DAY_MS : FRESH_MS;
    return !entry || !isFresh(entry.ts, freshMs, clock.now());
  }

  /** Rejects if no add-on could be reached. */
  const reload = (imdbId: string) => share(imdbId, () => ask(imdbId));

  async function load(imdbId: string): Promise<readonly EpisodeDate[]> {
    checkSources();
    return isOutdated(imdbId) ? reload(imdbId) : readEntries().get(imdbId)!.videos;
  }

  /** How many lists may be requested now. */
  function countFree(): number {
    if (!mayBeLimited()) return Number.POSITIVE_INFINITY;
    // Unknown series don't count, since their add-on may have been installed just now.
    const loaded = [...readEntries().values()].filter(
      ({ videos, ts }) => videos.length > 0 && isFresh(ts, MINUTE_MS, clock.now()),
    );
    return MAX_PER_MINUTE - loaded.length - loading;
  }

  return {
    /** When the page was opened. */
    openedAt: clock.now(),
    peek: (imdbId: string): SeriesEpisodeEntry | undefined => readEntries().get(imdbId),
    reload,
    load,

    /**
     * Loads the lists that are missing, outdated or from before `since`: MAX_PER_MINUTE at once, and as many in each
     * further minute. All screens share this limit. Those that fail are requested once more, a minute later.
     *
     * Calls `onMore` before each pause, after UPDATE_STEP lists and at the end. Not more often, since new episodes move the
     * cards on Home.
     */
    async loadMany(
      imdbIds: readonly string[],
      isWanted: () => boolean,
      onMore: (hasFailed: boolean) => void,
      since = 0,
    ): Promise<void> {
      checkSources();
      const loadedAt = (imdbId: string) => readEntries().get(imdbId)?.ts ?? 0;
      const isDue = (imdbId: string) => isOutdated(imdbId) || loadedAt(imdbId) < since;
      /** The oldest list comes first, but series that have ended come last. */
      const rank = (imdbId: string) => loadedAt(imdbId) + (hasEnded(readEntries().get(imdbId)) ? STORED_MS : 0);
      const left = new Set(imdbIds.filter(isDue).sort((a, b) => rank(a) - rank(b)));
      /** When lists failed for the first time, until they have loaded. */
      const failedAt = new Map<string, number>();

      async function loadOne(imdbId: string): Promise<void> {
        try {
          await reload(imdbId);
          left.delete(imdbId);
          failedAt.delete(imdbId);
        } catch {
          if (failedAt.has(imdbId)) left.delete(imdbId);
          else failedAt.set(imdbId, clock.now());
        }
      }

      let requested = 0;
      while (isWanted()) {
        // Another screen may have loaded some.
        const due = [...left].filter(isDue);
        const ready = due.filter((imdbId) => !isFresh(failedAt.get(imdbId) ?? 0, MINUTE_MS, clock.now()));
        const free = countFree() - (due.length - ready.length);
        const batch = ready.slice(0, Math.max(0, Math.min(AT_A_TIME, free)));
        loading += batch.length;
        await Promise.all(batch.map(loadOne));
        loading -= batch.length;
        requested += batch.length;
        if (!isWanted() || (batch.length > 0 && requested % UPDATE_STEP !== 0)) continue;
        save();
        onMore(failedAt.size > 0);
        if (due.length === 0) return;
        if (batch.length === 0) await wait(clock, MINUTE_MS);
      }
    },

    /**
     * Loads the list of a downloaded series and writes it at once. The page may close before the shared write, and
     * offline the list can't be loaded again.
     */
    async store(imdbId: string): Promise<void> {
      await load(imdbId);
      save();
    },
  };
}

export type SeriesEpisodeCache = ReturnType<typeof createSeriesEpisodeCache>;

export const seriesEpisodeCache = createSeriesEpisodeCache({
  storage,
  clock: systemClock,
  getMetadata: catalogService.getMetadataOrThrow,
  getMetadataSources: catalogService.getMetadataSources,
  // The default add-ons have no limit.
  mayBeLimited: () => !addonService.getMetaAddons().every(seedOf),
});

/** Reads only the cache. Null for unknown values. */
export function getCachedSeriesFacts(
  imdbId: string,
  now = new Date(),
): { airedEpisodes: number | null; ended: boolean | null } {
  const entry = seriesEpisodeCache.peek(imdbId);
  if (!entry) return { airedEpisodes: null, ended: null };
  const airedEpisodes = entry.videos.length > 0 ? airedEpisodeCount(entry.videos, now) : null;
  return { airedEpisodes, ended: seriesEndedFromStatus(entry.status) };
}

export function libraryCardYearLine(type: string, imdbId: string, itemYear?: unknown): string {
  const series = seriesEpisodeCache.peek(imdbId);
  const metaYear = series?.year ?? peekTitleMeta(imdbId)?.year;
  const firstAired = yearFrom(metaYear ?? itemYear) === null ? firstAiredYear(series?.videos) : null;
  return cardYearLine({ type, metaYear, itemYear, firstAired });
}

export const libraryCardTitle = (imdbId: string, itemTitle?: string | null): string =>
  cardTitle({ metaTitle: seriesEpisodeCache.peek(imdbId)?.name ?? peekTitleMeta(imdbId)?.name, itemTitle }) ||
  t('Unknown title');
