import { createStore } from 'zustand/vanilla';
import { type Cacheable, createAddonCache } from '#/addons/addonCache';
import type { AddonMeta } from '#/addons/addonTypes';
import type { CatalogService } from '#/addons/titles/catalogService';
import { createLatestRun } from '#/core/latestRun';
import { mapWithConcurrency } from '#/core/mapWithConcurrency';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord, isRecord } from '#/core/values/records';
import { localDayKey } from '#/core/values/times';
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
  getMetadata: CatalogService['getMetadataOrThrow'];
  now(): number;
}

const AT_A_TIME = 6;
/** Without stored episodes, partial results show after this time. */
const TIMEOUT_MS = 2500;
/** Caches results, so that a new series doesn't cause requests for all the others. */
const KEPT = { ttl: 30 * 60, staleRevalidate: 0, staleError: 0 };
/** A response without episodes may be an add-on's mistake, so it isn't cached. */
const NOT_KEPT = { ...KEPT, ttl: 0 };

/** The episodes of one profile's series: stored ones first, then those from the add-ons. */
export function createCalendarMetasStore({ profileId, storage, getMetadata, now }: CalendarMetasServices) {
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
  const results = createAddonCache<AddonMeta>();

  function writeCache(fetched: Metas): void {
    const today = localDayKey(new Date(now()));
    const metas = Object.values(fetched).map((meta) => [
      meta.id,
      { ...compactAgendaSeries(meta, today), type: 'series' },
    ]);
    if (profileId && metas.length > 0) storage.setJSON(cacheKey, { v: 1, metas: Object.fromEntries(metas) });
  }

  async function fetchSeries(id: string): Promise<Cacheable<AddonMeta>> {
    const meta = await getMetadata('series', id, { acceptsStale: false });
    return meta && { value: meta, policy: meta.videos?.length ? KEPT : NOT_KEPT };
  }

  async function load(ids: readonly string[]): Promise<void> {
    const isCurrent = runs.begin();
    const held = store.getState().metas;
    const earlier = Object.fromEntries(ids.flatMap((id) => (held[id] ? [[id, held[id]]] : [])));
    const hasEarlier = Object.keys(earlier).length > 0;
    const startedAt = now();
    const fetched: Record<string, AgendaSeries> = {};
    let hasFailed = false;
    store.setState({ failed: false, ...(!hasEarlier && { loading: true }) });

    await mapWithConcurrency(ids, AT_A_TIME, async (id) => {
      if (!isCurrent()) return;
      // A series that fails to load, or has no episodes now, keeps its earlier ones.
      const meta = await results
        .get(id, () => fetchSeries(id))
        .catch(() => {
          hasFailed = true;
        });
      if (!meta || !isCurrent()) return;
      const videos = meta.videos?.length ? meta.videos : held[id]?.videos;
      fetched[id] = { id, name: meta.name ?? '', poster: meta.poster, videos };
      if (!hasEarlier && now() - startedAt > TIMEOUT_MS) store.setState({ metas: { ...fetched }, loading: false });
    });
    if (!isCurrent()) return;
    // An empty `ids` keeps the known series, since the library may still be loading.
    const metas = ids.length > 0 ? { ...earlier, ...fetched } : held;
    store.setState({
      metas,
      loading: false,
      refreshing: false,
      failed: hasFailed && Object.keys(metas).length === 0,
    });
    writeCache(fetched);
  }

  return { store, load, clearResults: results.clear, end: runs.end };
}
