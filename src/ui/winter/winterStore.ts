import { createStore } from 'zustand/vanilla';
import { isFresh } from '#/core/caching';
import type { KeyValueStorage } from '#/core/storage';
import type { AppStateValue } from '#/platform/device/appState';
import { parseSeason, seasonActive, seasonToday, type WinterSeason } from './winterLogic';

export interface WinterSnapshot {
  season: WinterSeason | null;
  /** Today lies within the season. */
  active: boolean;
  /** The winter look is on. */
  render: boolean;
  toast: boolean;
}

interface SeasonResponse {
  season: unknown;
  /** The `Date` header. */
  date: string | undefined;
}

interface Services {
  storage: KeyValueStorage;
  fetchSeason(): Promise<SeasonResponse>;
  onAppStateChange(listener: (state: AppStateValue) => void): void;
  now(): number;
}

interface SeasonCache {
  at: number;
  data: WinterSeason | null;
  offset: number;
}

const CACHE_KEY = 'winter_season_cache';
const TOAST_KEY = 'winter_toast_shown_v1';
const DAY_MS = 86_400_000;
const REFETCH_AFTER_MS = 12 * 3_600_000;

export function createWinterSeason({ storage, fetchSeason, onAppStateChange, now }: Services) {
  const store = createStore<WinterSnapshot>(() => ({ season: null, active: false, render: false, toast: false }));
  let started = false;
  let fetchedAt = 0;
  /** How far the server's clock is ahead of the device's, if they differ by more than a day. Otherwise 0. */
  let clockOffset = 0;

  function today(): string {
    return seasonToday(now(), clockOffset === 0 ? null : new Date(now() + clockOffset).toUTCString());
  }

  function publish(change: Partial<WinterSnapshot>): void {
    const old = store.getState();
    const next = { ...old, ...change };
    next.active = seasonActive(next.season, today());
    const keys = Object.keys(next) as (keyof WinterSnapshot)[];
    if (keys.some((key) => next[key] !== old[key])) store.setState(next, true);
  }

  function readCache(): SeasonCache | null {
    const cache = storage.getJSON<Partial<SeasonCache>>(CACHE_KEY);
    if (typeof cache?.at !== 'number' || !isFresh(cache.at, DAY_MS, now())) return null;
    return { at: cache.at, data: parseSeason(cache.data), offset: Number.isFinite(cache.offset) ? cache.offset! : 0 };
  }

  function publishCache(): boolean {
    const cache = readCache();
    if (cache) {
      clockOffset = cache.offset;
      publish({ season: cache.data });
    }
    return cache !== null;
  }

  async function loadSeason(): Promise<void> {
    fetchedAt = now();
    try {
      const response = await fetchSeason();
      const season = parseSeason(response.season);
      const difference = Date.parse(response.date ?? '') - now();
      clockOffset = Math.abs(difference) > DAY_MS ? difference : 0;
      storage.setJSON(CACHE_KEY, { at: now(), data: season, offset: clockOffset } satisfies SeasonCache);
      publish({ season });
    } catch {
      // Offline, or the backend is down: a cached season remains valid for a day.
      if (!publishCache()) publish({ season: null });
    }
  }

  return {
    store,
    today,
    /** Only the first call does anything. */
    start(): void {
      if (started) return;
      started = true;
      publishCache();
      void loadSeason();
      onAppStateChange((state) => {
        if (state !== 'active') return;
        if (!isFresh(fetchedAt, REFETCH_AFTER_MS, now())) void loadSeason();
        // Updates `active`, since the season may have begun or ended meanwhile.
        else publish({});
      });
    },
    /** The toast is shown once for each season and device, and stays until it is dismissed. */
    setRender(render: boolean, wantsToast: boolean): void {
      const { season, toast } = store.getState();
      const raised = wantsToast && !(season && storage.getItem(TOAST_KEY) === season.id);
      if (raised && season) storage.setItem(TOAST_KEY, season.id);
      publish({ render, toast: toast || raised });
    },
    dismissToast: () => publish({ toast: false }),
  };
}
