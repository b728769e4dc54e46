import type { AddonVideo } from '#/addons/addonTypes';
import { type CatalogService, catalogService } from '#/addons/titles/catalogService';
import { createSingleFlight } from '#/core/caching';
import { type Clock, systemClock } from '#/core/clock';
import { type KeyValueStorage, keyValueStorage } from '#/core/storage';
import { textOrNothing } from '#/core/values/records';
import { parseYear } from '../items/yearAndRuntimeParsing';
import { airedEpisodeCount, seriesEndedFromStatus } from '../titles/libraryRows';
import { peekTitleMeta } from '../titles/titleMetaCache';
import { cardTitle, cardYearLine, firstAiredYear, yearFrom } from '../titles/titleText';

/** What is known of a series that someone follows. */
interface SeriesEpisodeEntry {
  videos: readonly AddonVideo[];
  /** Epoch milliseconds of the last answer. */
  ts: number;
  status?: string | undefined;
  year?: number | undefined;
  name?: string | undefined;
}

const CACHE_KEY = 'kinzo.episodeCache.v1';
const FRESH_MS = 30 * 60 * 1000;
const STORED_MS = 7 * 24 * 60 * 60 * 1000;
const MOST_STORED = 120;
/** The lists of many series make a long text. It is written once for all that come in together. */
const SAVE_DELAY_MS = 1000;

interface SeriesEpisodeServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  clock: Clock;
  getMetadata: CatalogService['getMetadata'];
}

const isReadable = (entry: SeriesEpisodeEntry | null): entry is SeriesEpisodeEntry =>
  Array.isArray(entry?.videos) && typeof entry.ts === 'number';

/** Shared by all profiles. An old list is better than none: it is in use until a newer one is there. */
export function createSeriesEpisodeCache({ storage, clock, getMetadata }: SeriesEpisodeServices) {
  let entries: Map<string, SeriesEpisodeEntry> | undefined;
  const share = createSingleFlight<readonly AddonVideo[]>();
  let isSaveDue = false;

  function known(): Map<string, SeriesEpisodeEntry> {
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
    isSaveDue = false;
    const newest = [...known()].sort(([, a], [, b]) => b.ts - a.ts).slice(0, MOST_STORED);
    storage.setJSON(CACHE_KEY, Object.fromEntries(newest));
  }

  async function ask(imdbId: string): Promise<readonly AddonVideo[]> {
    const meta = await getMetadata('series', imdbId);
    const entry: SeriesEpisodeEntry = {
      // An add-on that is gone or silent takes no episodes with it.
      ...{ videos: [], ...known().get(imdbId) },
      ...(meta && { status: textOrNothing(meta.status), year: parseYear(meta.year), name: textOrNothing(meta.name) }),
      ...(meta?.videos?.length && { videos: meta.videos }),
      ts: clock.now(),
    };
    known().set(imdbId, entry);
    if (!isSaveDue) clock.after(SAVE_DELAY_MS, save);
    isSaveDue = true;
    return entry.videos;
  }

  return {
    peek: (imdbId: string): SeriesEpisodeEntry | undefined => known().get(imdbId),
    all: (): ReadonlyMap<string, SeriesEpisodeEntry> => known(),

    /** Fails when nobody could be asked. */
    load(imdbId: string): Promise<readonly AddonVideo[]> {
      const entry = known().get(imdbId);
      if (entry && clock.now() - entry.ts < FRESH_MS) return Promise.resolve(entry.videos);
      return share(imdbId, () => ask(imdbId));
    },
  };
}

export const seriesEpisodeCache = createSeriesEpisodeCache({
  storage: keyValueStorage,
  clock: systemClock,
  getMetadata: catalogService.getMetadata,
});

export const loadSeriesEpisodes = seriesEpisodeCache.load;

/** Null for what nobody knows yet. Asks nobody. */
export function getCachedSeriesFacts(
  imdbId: string,
  now = new Date(),
): { airedEpisodes: number | null; ended: boolean | null } {
  const entry = seriesEpisodeCache.peek(imdbId);
  if (!entry) return { airedEpisodes: null, ended: null };
  return { airedEpisodes: airedEpisodeCount(entry.videos, now), ended: seriesEndedFromStatus(entry.status) };
}

export function libraryCardYearLine(type: string, imdbId: string, itemYear?: unknown): string {
  const series = seriesEpisodeCache.peek(imdbId);
  const metaYear = series?.year ?? peekTitleMeta(imdbId)?.year;
  const firstAired = yearFrom(metaYear ?? itemYear) === null ? firstAiredYear(series?.videos) : null;
  return cardYearLine({ type, metaYear, itemYear, firstAired });
}

export const libraryCardTitle = (imdbId: string, itemTitle?: string | null): string =>
  cardTitle({ metaTitle: seriesEpisodeCache.peek(imdbId)?.name ?? peekTitleMeta(imdbId)?.name, itemTitle });
