import { createStore } from 'zustand/vanilla';
import type { CatalogService } from '#/addons/titles/catalogService';
import { createLatestRun } from '#/core/latestRun';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord, isRecord } from '#/core/values/records';
import { localDayKey } from '#/core/values/times';
import type { SeriesEpisodeCache } from '#/library/episodes/seriesEpisodeCache';
import { type AgendaSeries, compactAgendaSeries } from './calendarAgenda';

type Metas = Readonly<Record<string, AgendaSeries>>;

interface CalendarMetas {
  /** By series id. */
  metas: Metas;
  loading: boolean;
  refreshing: boolean;
  /** No series could be loaded, at least one because its request failed, and none is stored. */
  failed: boolean;
}

interface CalendarMetasServices {
  profileId: string | undefined;
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  lists: Pick<SeriesEpisodeCache, 'openedAt' | 'peek' | 'loadMany'>;
  /** Returns series that were loaded since the page was opened. */
  peekMeta: CatalogService['peekCachedMeta'];
  now(): number;
}

/** The episodes of one profile's series: stored ones first, then those from the add-ons. */
export function createCalendarMetasStore({ profileId, storage, lists, peekMeta, now }: CalendarMetasServices) {
  const cacheKey = `calendar.agendaCache.${profileId}`;
  const cache = asRecord(profileId && storage.getJSON(cacheKey));
  const stored = cache.v === 1 && isRecord(cache.metas) ? (cache.metas as Metas) : {};
  const store = createStore<CalendarMetas>(() => ({
    metas: stored,
    loading: Object.keys(stored).length === 0,
    refreshing: false,
    failed: false,
  }));
  const runs = createLatestRun();
  let since = lists.openedAt;

  /** Prefers the add-ons' details. The lists of Home and the Library have only the episodes, but may be newer. */
  function seriesOf(id: string): AgendaSeries | undefined {
    const meta = peekMeta('series', id);
    if (meta?.videos?.length) return { id, name: meta.name ?? '', poster: meta.poster, videos: meta.videos };
    const held = store.getState().metas[id];
    const list = lists.peek(id);
    if (!list?.videos.length || (held && list.ts < lists.openedAt)) return held;
    return { id, name: list.name ?? '', ...held, videos: list.videos };
  }

  function writeCache(shown: readonly AgendaSeries[]): void {
    const today = localDayKey(new Date(now()));
    const metas = shown.map((meta) => [meta.id, { ...compactAgendaSeries(meta, today), type: 'series' }]);
    if (profileId && metas.length > 0) storage.setJSON(cacheKey, { v: 1, metas: Object.fromEntries(metas) });
  }

  async function load(ids: readonly string[]): Promise<void> {
    const isCurrent = runs.begin();
    function show(hasFailed: boolean): readonly AgendaSeries[] {
      const known = ids.map(seriesOf).filter((series) => series !== undefined);
      const isEmpty = known.length === 0;
      // Keeps the others too, since `ids` may grow while the library loads.
      const metas = { ...store.getState().metas, ...Object.fromEntries(known.map((series) => [series.id, series])) };
      store.setState({ metas, loading: isEmpty && !hasFailed, failed: isEmpty && hasFailed });
      return known;
    }
    function showAndStore(hasFailed: boolean): void {
      writeCache(show(hasFailed));
      store.setState({ refreshing: false });
    }
    show(false);
    await lists.loadMany(ids, isCurrent, showAndStore, since);
    if (isCurrent()) store.setState({ loading: false });
  }

  return {
    store,
    load,
    /** The next `load` requests all series again. */
    refresh(): void {
      since = now();
      store.setState(({ failed }) => ({ refreshing: !failed }));
    },
    end: runs.end,
  };
}
