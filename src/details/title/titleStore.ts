import { createStore } from 'zustand/vanilla';
import type { AddonMeta, CatalogItem } from '#/addons/addonTypes';
import { describeAddonFailure } from '#/addons/protocol/addonHttp';
import { filmIdOf } from '#/addons/protocol/addonProtocolHelpers';
import type { CastMember, CatalogService, ServerEpisodeMap } from '#/addons/titles/catalogService';
import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { type EnrichEntry, enrichEntriesIn, readEnrichCache, writeEnrichCache } from '#/browse/home/hero/enrichCache';
import type { Clock } from '#/core/clock';
import type { BackendOnline } from '#/core/requests/backendOnline';
import { errorSummary } from '#/core/requests/requestClient';
import { orRestartHint } from '#/core/requests/restartHint';
import type { KeyValueStorage } from '#/core/storage';
import { t } from '#/i18n/messages';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { episodeNumbersFromId, needsServerEpisodeMap } from '#/library/episodes/episodeIdMapping';
import { cardImdbId } from '#/library/titles/cardFinished';
import type { Unsubscribe } from '#/platform/subscription';
import type { DetailsExtra, DetailsExtraOutcome } from '../about/detailsExtra';
import { DETAILS_EXTRA_RETRY_MS } from '../about/loadDetailsExtra';
import { trackingIdFor } from '../trackingId';

/** How long a loaded page waits for the extra info, so that its top doesn't change after it is shown. */
const DETAILS_REVEAL_GRACE_MS = 1200;

/**
 * Blames the connection, unless the add-on timed out, or sent an error status or too much data. HTML responses count as
 * connection problems, since they may be a network's login page.
 */
function loadFailure(error: unknown): string {
  const word = describeAddonFailure(error);
  if (word === 'timeout') return t('The addon did not answer in time. Try again later.');
  if (/^\d|too_large/.test(word)) return t('The addon could not be loaded right now. Try again later.');
  return orRestartHint(t('Could not load this title. Check your connection and try again.'));
}

type TitlePhase =
  | { kind: 'loading' }
  | { kind: 'failed'; text: string }
  | { kind: 'waitingForExtra'; meta: AddonMeta }
  /** `topExtra` is the extra info that had loaded when the page appeared. Later info only reaches the About block. */
  | { kind: 'shown'; meta: AddonMeta; topExtra: DetailsExtra | null };

export interface TitleState {
  phase: TitlePhase;
  enrich: EnrichEntry | undefined;
  enrichPending: boolean;
  similar: readonly CatalogItem[];
  cast: readonly CastMember[];
  trackingId: string | null;
  lookupPending: boolean;
  extra: DetailsExtra | null;
  /** For an anime catalogue's title: its episodes in IMDb's numbering. `showName` is the name of the whole show. */
  serverMap: ServerEpisodeMap | null;
  mapPending: boolean;
  showName: string | null;
}

export interface TitleStoreServices {
  catalog: Pick<
    CatalogService,
    | 'getMetadataOrThrow'
    | 'enrichMetadata'
    | 'getSimilar'
    | 'getTitleCast'
    | 'resolveTrackingIdWithRetry'
    | 'getEpisodeMap'
  >;
  loadDetailsExtra(type: string, imdbId: string): Promise<DetailsExtraOutcome>;
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  clock: Clock;
  backendOnline: Pick<BackendOnline, 'subscribe' | 'tryLater'>;
}

/**
 * Loads the data of one title's page. Metadata, enrichment, similar titles and cast load in parallel. The metadata is
 * needed to find the tracking id, and the tracking id to request the extra info.
 */
export function createTitleStore(id: string, type: string, services: TitleStoreServices, nameOnServer?: string) {
  const { catalog, loadDetailsExtra, storage, clock, backendOnline } = services;
  const kind = type === 'movie' ? 'movie' : 'series';
  /** Shown for a film on a media server while no add-on has its metadata. */
  const placeholder: AddonMeta | null = nameOnServer ? { id, name: nameOnServer } : null;
  const timers: Unsubscribe[] = [];
  let isOpen = false;

  const store = createStore<TitleState>(() => ({
    phase: { kind: 'loading' },
    enrich: readEnrichCache(storage, [id], clock.now())[id],
    enrichPending: /^tt\d/.test(id),
    similar: [],
    cast: [],
    trackingId: null,
    lookupPending: false,
    extra: null,
    serverMap: null,
    mapPending: false,
    showName: null,
  }));

  function set(change: Partial<TitleState>): void {
    if (isOpen) store.setState(change);
  }

  function reveal(): void {
    const { phase, extra } = store.getState();
    if (phase.kind === 'waitingForExtra') set({ phase: { kind: 'shown', meta: phase.meta, topExtra: extra } });
  }

  async function loadEnrichment(): Promise<void> {
    const found = enrichEntriesIn(await catalog.enrichMetadata([id]));
    writeEnrichCache(storage, found, clock.now());
    set({ enrich: found[id] ?? store.getState().enrich, enrichPending: false });
  }

  async function lookUpTrackingId({ imdb_id: hint }: AddonMeta): Promise<string | null> {
    const outcome = await catalog.resolveTrackingIdWithRetry(kind, id, hint, () => !isOpen);
    if (outcome.status === 'answered') return outcome.imdbId;
    if (isOpen) {
      console.warn(
        `[Metadata] tracking id lookup failed after ${outcome.attempts} attempts for ${id}; progress cannot be saved on this visit`,
      );
    }
    return null;
  }

  async function loadExtra(imdbId: string, mayRetry: boolean): Promise<void> {
    const outcome = await loadDetailsExtra(type, imdbId);
    if (outcome.kind === 'ok') set({ extra: outcome.data });
    if (outcome.kind === 'failed' && mayRetry && isOpen) {
      timers.push(clock.after(DETAILS_EXTRA_RETRY_MS, () => void loadExtra(imdbId, false)));
    }
  }

  async function loadEpisodeMap({ videos = [] }: AddonMeta): Promise<void> {
    if (type !== 'series' || !needsServerEpisodeMap(videos, id)) return;
    set({ mapPending: true });
    try {
      set({ serverMap: await catalog.getEpisodeMap(id), mapPending: false });
    } catch {
      set({ mapPending: false });
      console.warn(`[Metadata] episode map for ${id} unavailable; unmapped episodes will not be tracked this visit`);
    }
  }

  async function loadShowName(imdbId: string): Promise<void> {
    // If the request fails, the catalogue's name is used.
    const show = await catalog.getMetadataOrThrow(kind, imdbId).catch(() => null);
    if (show?.name) set({ showName: show.name });
  }

  async function loadInfo(meta: AddonMeta): Promise<void> {
    const { phase } = store.getState();
    // The IMDb id may be only in the episodes' ids. If those name several series, none of them is the title.
    const [episodesImdbId, ...others] = new Set(meta.videos?.map((video) => episodeNumbersFromId(video.id)?.imdbId));
    const known = cardImdbId(meta) ?? (others.length === 0 ? episodesImdbId : undefined);
    const choice = trackingIdFor(type === 'movie' ? filmIdOf(id, meta) : id, known);
    const lookupPending = choice.needsLookup && isMovieOrSeriesType(type);
    set({
      phase: phase.kind === 'shown' ? { ...phase, meta } : { kind: 'waitingForExtra', meta },
      trackingId: choice.imdbId,
      lookupPending,
    });
    timers.push(clock.after(DETAILS_REVEAL_GRACE_MS, reveal));
    void loadEpisodeMap(meta);

    const trackingId = lookupPending ? await lookUpTrackingId(meta) : choice.imdbId;
    if (!isOpen) return;
    if (lookupPending) set({ trackingId, lookupPending: false });
    if (trackingId && isAnimeCatalogId(id)) void loadShowName(trackingId);
    if (trackingId && isMovieOrSeriesType(type)) await loadExtra(trackingId, true);
    reveal();
  }

  function showsPlaceholder(): boolean {
    const { phase } = store.getState();
    return 'meta' in phase && phase.meta === placeholder;
  }

  function showWithoutMetadata(text: string): void {
    if (!placeholder) set({ phase: { kind: 'failed', text } });
    else if (!showsPlaceholder()) void loadInfo(placeholder);
  }

  async function loadMetadata(): Promise<void> {
    try {
      const meta = await catalog.getMetadataOrThrow(type, id);
      if (!isOpen) return;
      if (meta) void loadInfo(meta);
      else showWithoutMetadata(t('No details were found for this title.'));
    } catch (error) {
      console.warn('[Metadata] Failed to load:', errorSummary(error));
      if (!isOpen) return;
      showWithoutMetadata(loadFailure(error));
      backendOnline.tryLater();
    }
  }

  /** Also used to retry: if the metadata failed to load, the other requests have probably failed too. */
  function load(): void {
    void loadMetadata();
    void loadEnrichment();
    void catalog.getSimilar(id, type).then((similar) => set({ similar }));
    void catalog.getTitleCast(type, id).then((cast) => set({ cast }));
  }

  return {
    store,
    retry(): void {
      set({ phase: { kind: 'loading' } });
      load();
    },
    /** Starts loading. The returned function closes the page, after which results are ignored. */
    open(): Unsubscribe {
      isOpen = true;
      const stopFollowing = backendOnline.subscribe(() => {
        if (store.getState().phase.kind === 'failed' || showsPlaceholder()) load();
      });
      load();
      return () => {
        isOpen = false;
        stopFollowing();
        for (const cancel of timers.splice(0)) cancel();
      };
    },
  };
}
