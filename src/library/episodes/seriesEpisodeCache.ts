import { addonService } from '#/addons/addonService';
import type { AddonVideo } from '#/addons/addonTypes';
import { addonProvidesStreams } from '#/addons/streams/streamAvailability';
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
import { runInBatches } from '../titles/runInBatches';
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
const FRESH_MS = 30 * 60 * 1000;
const FRESH_IN_BACKGROUND_MS = 6 * 60 * 60 * 1000;
const STORED_MS = 30 * 24 * 60 * 60 * 1000;
const MAX_STORED = 1000;
/** Series that load at about the same time share one write, since the stored text is long. */
const SAVE_DELAY_MS = 5000;
/** How many urgent lists have to load before a screen is updated, which recomputes all rows of a library. */
const UPDATE_STEP = 60;
const PAUSE_MS = 30_000;

interface SeriesEpisodeServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  clock: Clock;
  getMetadata: CatalogService['getMetadataOrThrow'];
  getMetadataSources: CatalogService['getMetadataSources'];
  /**
   * Whether an add-on with details of series also has streams. Many such add-ons allow only 30 requests a minute, and a film
   * that the user opens needs some of them.
   */
  isSlowdownNeeded(): boolean;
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

/**
 * Caches each series' episodes for half an hour. Series without episodes are requested again as soon as the add-ons
 * change. `peek` also returns expired lists. All profiles share the cache.
 */
export function createSeriesEpisodeCache(services: SeriesEpisodeServices) {
  const { storage, clock, getMetadata, getMetadataSources, isSlowdownNeeded } = services;
  let entries: Map<string, SeriesEpisodeEntry> | undefined;
  let sources = getMetadataSources();
  const share = createSingleFlight<readonly EpisodeDate[]>();
  let isSaveDue = false;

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

  /** Rejects if no add-on could be reached. */
  const reload = (imdbId: string) => share(imdbId, () => ask(imdbId));

  /** Undefined if the list has to be loaded. With `background`, it may be some hours old. */
  function freshList(imdbId: string, background: boolean): readonly EpisodeDate[] | undefined {
    checkSources();
    const entry = readEntries().get(imdbId);
    const freshFor = background && entry?.videos.length ? FRESH_IN_BACKGROUND_MS : FRESH_MS;
    return entry && isFresh(entry.ts, freshFor, clock.now()) ? entry.videos : undefined;
  }

  const load = async (imdbId: string, { background = false } = {}): Promise<readonly EpisodeDate[]> =>
    freshList(imdbId, background) ?? reload(imdbId);

  const loadAll = (imdbIds: readonly string[], options?: { background: boolean }) =>
    Promise.allSettled(imdbIds.map((imdbId) => load(imdbId, options)));

  return {
    peek: (imdbId: string): SeriesEpisodeEntry | undefined => readEntries().get(imdbId),
    reload,
    load,

    /**
     * Loads the urgent lists at once. Then loads the others that are missing or old, slowly if necessary, and retries the
     * urgent ones that have failed.
     */
    async loadMany(
      imdbIds: readonly string[],
      isUrgent: (index: number, isKnown: boolean) => boolean,
      isWanted: () => boolean,
      onMore: () => void,
    ): Promise<void> {
      checkSources();
      const urgent = imdbIds.filter((imdbId, index) => isUrgent(index, readEntries().has(imdbId)));
      for (let at = 0; at < urgent.length; at += UPDATE_STEP) {
        if (!(await runInBatches(urgent.slice(at, at + UPDATE_STEP), isWanted, loadAll))) return;
        onMore();
      }
      await runInBatches(imdbIds, isWanted, async (batch) => {
        const due = batch.filter((imdbId) => !freshList(imdbId, true));
        if (due.length === 0) return;
        const isRetry = due.some((imdbId) => urgent.includes(imdbId));
        if (isRetry || isSlowdownNeeded()) await wait(clock, PAUSE_MS);
        if (!isWanted()) return;
        await loadAll(due, { background: true });
        if (isRetry) onMore();
      });
      // The others are shown together, since new episodes move the cards on Home.
      onMore();
    },

    /**
     * Loads the list of a downloaded series and writes it at once. The page may close before the shared write, and
     * offline the list can't be loaded again.
     */
    async store(imdbId: string): Promise<void> {
      await load(imdbId, { background: true });
      save();
    },
  };
}

export const seriesEpisodeCache = createSeriesEpisodeCache({
  storage,
  clock: systemClock,
  getMetadata: catalogService.getMetadataOrThrow,
  getMetadataSources: catalogService.getMetadataSources,
  isSlowdownNeeded: () =>
    addonService.declaresMetaType('series', addonService.getMetaAddons().filter(addonProvidesStreams)),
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
