import { useEffect, useMemo, useState } from 'react';
import { useAddons } from '#/addons/AddonProvider';
import { addonService } from '#/addons/addonService';
import type { AddonMeta } from '#/addons/addonTypes';
import { type CatalogService, catalogService } from '#/addons/titles/catalogService';
import { type BackendOnline, backendOnline } from '#/core/requests/backendOnline';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { type KeyValueStorage, storage } from '#/core/storage';
import { parseRuntimeMinutes, titleYear } from '../items/yearAndRuntimeParsing';
import { runInBatches } from './runInBatches';

/** Card data for a title that is known only by its id. */
interface TitleMeta {
  name: string;
  poster?: string;
  year?: number;
  runtimeMinutes?: number;
}

export interface TitleId {
  type: string;
  imdbId: string;
}

export type TitleMetas = Readonly<Record<string, TitleMeta>>;

const CACHE_KEY = 'kinzo.titleMeta.v2';
/** How many titles have to load before a long list is updated. Each update recomputes all rows of a library. */
const UPDATE_STEP = 60;

interface TitleMetaServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  getMetadata: CatalogService['getMetadataOrThrow'];
  /** Returns the same object until the list changes. */
  getInstalledAddons(): object;
  backendOnline: Pick<BackendOnline, 'subscribe'>;
}

/**
 * Caches names without expiry, since they don't change. Unknown titles are requested again after the add-ons change or
 * the app restarts, failed requests are repeated after a reconnect.
 */
export function createTitleMetaCache({ storage, getMetadata, getInstalledAddons, backendOnline }: TitleMetaServices) {
  let table: Map<string, TitleMeta> | undefined;
  /**
   * Titles without a result. They are requested again after the add-ons change or, if the request failed, after a
   * reconnect, which replaces `outage`.
   */
  const misses = new Map<string, { addons: object; outage?: object }>();
  let outage = {};
  backendOnline.subscribe(() => {
    outage = {};
  });

  function readTable(): Map<string, TitleMeta> {
    const stored = table ? {} : (storage.getJSON<Record<string, TitleMeta | null>>(CACHE_KEY) ?? {});
    table ??= new Map(Object.entries(stored).filter((entry): entry is [string, TitleMeta] => !!entry[1]?.name));
    return table;
  }

  function note(imdbId: string, meta: AddonMeta): void {
    const { name, poster, runtime } = meta;
    readTable().set(imdbId, { name, poster, year: titleYear(meta), runtimeMinutes: parseRuntimeMinutes(runtime) });
  }

  const save = () => storage.setJSON(CACHE_KEY, Object.fromEntries(readTable()));

  async function ask({ type, imdbId }: TitleId): Promise<void> {
    const addons = getInstalledAddons();
    const miss = { addons, outage };
    try {
      const meta = await getMetadata(type, imdbId);
      if (meta?.name) note(imdbId, meta);
      else misses.set(imdbId, { addons });
    } catch {
      misses.set(imdbId, miss);
    }
  }

  function isMissed(imdbId: string): boolean {
    const miss = misses.get(imdbId);
    return miss?.addons === getInstalledAddons() && (miss.outage ?? outage) === outage;
  }

  return {
    /** Stores a title that was loaded for another purpose, unless it is already cached with the same name and year. */
    keep(imdbId: string, meta: AddonMeta): void {
      const cached = readTable().get(imdbId);
      if (!meta.name || (cached?.name === meta.name && cached.year === titleYear(meta))) return;
      note(imdbId, meta);
      save();
    },

    peek: (imdbId: string | null | undefined): TitleMeta | undefined => (imdbId ? readTable().get(imdbId) : undefined),

    entriesOf(titles: readonly TitleId[]): TitleMetas {
      const found = titles.map(({ imdbId }) => [imdbId, readTable().get(imdbId)] as const);
      return Object.fromEntries(found.filter((entry): entry is [string, TitleMeta] => entry[1] !== undefined));
    },

    /** Calls `onMore` after each batch of the first UPDATE_STEP titles, then after every UPDATE_STEP titles. */
    async fetchMissing(titles: readonly TitleId[], isWanted: () => boolean, onMore: () => void): Promise<void> {
      const missing = titles.filter(({ imdbId }) => !readTable().has(imdbId) && !isMissed(imdbId));
      let asked = 0;
      await runInBatches(missing, isWanted, async (batch) => {
        await Promise.all(batch.map(ask));
        if (!isWanted()) return;
        asked += batch.length;
        const isStep = asked % UPDATE_STEP === 0 || asked === missing.length;
        if (isStep) save();
        if (isStep || asked < UPDATE_STEP) onMore();
      });
    },
  };
}

const titleMetaCache = createTitleMetaCache({
  storage,
  getMetadata: catalogService.getMetadataOrThrow,
  getInstalledAddons: addonService.getInstalledAddons,
  backendOnline,
});

export const { peek: peekTitleMeta, keep: keepTitleMeta } = titleMetaCache;

const keyOf = (titles: readonly TitleId[]) => titles.map(({ type, imdbId }) => `${type}:${imdbId}`).join('|');

function titlesOf(key: string): TitleId[] {
  const entries = key ? key.split('|') : [];
  return entries.map((entry) => {
    const colon = entry.indexOf(':');
    return { type: entry.slice(0, colon), imdbId: entry.slice(colon + 1) };
  });
}

/** Returns the cached data by `imdbId`, and loads what is missing. */
export function useTitleMeta(items: readonly TitleId[]): TitleMetas {
  const key = keyOf(items);
  const [held, setHeld] = useState({ key: '', found: {} as TitleMetas });
  const addons = useAddons(({ activeAddons }) => activeAddons);
  const [reconnects, setReconnects] = useState(0);
  useWhenOnline(() => {
    if (titlesOf(key).some(({ imdbId }) => !peekTitleMeta(imdbId))) setReconnects(reconnects + 1);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads again when the add-ons change and after a reconnect
  useEffect(() => {
    const titles = titlesOf(key);
    let isWanted = true;
    const show = () => setHeld({ key, found: titleMetaCache.entriesOf(titles) });
    void titleMetaCache.fetchMissing(titles, () => isWanted, show);
    return () => {
      isWanted = false;
    };
  }, [key, addons, reconnects]);
  // Memoized, since a new object recomputes the rows of a whole library.
  return useMemo(() => (held.key === key ? held.found : titleMetaCache.entriesOf(titlesOf(key))), [held, key]);
}

interface Named {
  imdbId: string;
  type?: string;
  title?: string | null;
}

/** Fills in missing titles with names from the add-ons. */
export function useWithTitles<Row extends Named>(rows: readonly Row[]): readonly Row[] {
  const isNameless = ({ imdbId, title }: Named) => !!imdbId && !title?.trim();
  const metas = useTitleMeta(rows.filter(isNameless).map(({ imdbId, type = 'movie' }) => ({ type, imdbId })));
  return rows.map((row) => {
    const name = isNameless(row) && metas[row.imdbId]?.name;
    return name ? { ...row, title: name } : row;
  });
}
