import { apiClient } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import { asRecord } from '#/core/values/records';
import { failureStatus } from '../failureStatus';
import type { RawTrackerItem } from './trackerItems';
import { TRACKERS, type TrackerId, type TrackerSettings, type TrackerStatus } from './trackerRegistry';

/** A profile's lists on the tracker, as the backend last fetched them. */
export interface TrackerLibrary {
  connected: boolean;
  enabled: boolean;
  /** ISO. */
  refreshedAt?: string;
  username?: string;
  items?: readonly RawTrackerItem[];
}

/** A film or episode that the tracker lists as unfinished. It may have been played in another app. */
export interface TrackerPlayback {
  imdbId: string | null;
  type: 'movie' | 'series';
  title: string | null;
  season: number | null;
  episode: number | null;
  episodeTitle: string | null;
  /** Percent. */
  progress: number;
  runtimeSeconds: number | null;
  /** ISO. */
  pausedAt: string | null;
}

export interface TrackerContent {
  imdbId: string;
  type: string;
  season?: number | null;
  episode?: number | null;
}

/** A code that the user enters on the tracker's site. */
export interface TrackerPinStart {
  userCode: string;
  verificationUrl: string;
  /** Seconds between two polls. */
  interval?: number;
  /** Seconds. */
  expiresIn?: number;
}

export interface TrackerPinPoll {
  /** "connected", "expired", or any other value while the code was not entered yet. */
  status: string;
  slowDown?: boolean;
}

/** The active profile's account on a tracker. All requests go to the backend, which calls the tracker. */
export interface TrackerService {
  getStatus(): Promise<TrackerStatus>;
  /** Resolves to the page on which the user authorizes Kinzo. */
  startOAuth(): Promise<{ authorizationUrl: string }>;
  enable(): Promise<TrackerStatus>;
  disable(): Promise<TrackerStatus>;
  setSettings(patch: TrackerSettings): Promise<{ settings: TrackerSettings }>;
  syncNow(options?: { force?: boolean }): Promise<unknown>;
  getLibrary(): Promise<TrackerLibrary>;
  getPlaybacks(): Promise<{ playbacks?: TrackerPlayback[] }>;
  removePlaybackByContent(content: TrackerContent): Promise<unknown>;
  disconnect(): Promise<void>;
  startPin?(): Promise<TrackerPinStart>;
  pollPin?(userCode: string): Promise<TrackerPinPoll>;
}

async function read<Payload>(path: string): Promise<Payload> {
  return (await apiClient.get<Payload>(path)).data.data as Payload;
}

async function send<Payload>(path: string, body?: unknown): Promise<Payload> {
  return (await apiClient.post<Payload>(path, body)).data.data as Payload;
}

/** Rejects responses without `connected`. They would count as unlinked, and the cached lists would be deleted. */
async function requireConnected<Payload extends { connected: boolean }>(asked: Promise<Payload>): Promise<Payload> {
  const result = await asked;
  requireField(typeof asRecord(result).connected === 'boolean', 'the state of the link');
  return result;
}

function createTrackerService(
  id: TrackerId,
  paths: { playbacks: string; removePlayback: string },
  syncBody: (force: boolean) => object | undefined,
): TrackerService {
  const at = (path: string) => TRACKERS[id].routePrefix + path;
  return {
    getStatus: () => requireConnected(read(at('/status'))),
    startOAuth: () => send(at('/oauth/start')),
    enable: () => requireConnected(send(at('/enable'))),
    disable: () => requireConnected(send(at('/disable'))),
    setSettings: (patch) => send(at('/settings'), patch),
    syncNow: ({ force = false } = {}) => send(at('/sync'), syncBody(force)),
    getLibrary: () => requireConnected(read(at('/library'))),
    getPlaybacks: () => read(at(paths.playbacks)),
    removePlaybackByContent: ({ imdbId, season = null, episode = null, type }) =>
      send(at(paths.removePlayback), { imdbId, season, episode, type }),
    disconnect: () => send(at('/disconnect')),
  };
}

interface WatchlistChange {
  to: 'plantowatch';
  items: { imdbId: string; type: 'movie' | 'series' }[];
  /** Removes the titles from the list instead of adding them. */
  remove: boolean;
}

export const simklService = {
  ...createTrackerService('simkl', { playbacks: '/playback', removePlayback: '/playback/remove' }, () => undefined),
  startPin: () => send<TrackerPinStart>('/simkl/pin/start'),
  pollPin: (userCode: string) => send<TrackerPinPoll>('/simkl/pin/poll', { userCode }),
  watchlistSync: (change: WatchlistChange) => send<unknown>('/simkl/watchlist/sync', change),
  markWatched: (mark: { imdbId: string; type: 'movie' | 'series'; watched: boolean }) =>
    send<unknown>('/simkl/mark-watched', mark),
};

const NOT_OFFERED: TrackerStatus = {
  configured: false,
  connected: false,
  enabled: false,
  username: null,
  profileUrl: null,
  needsReauth: false,
  lastSyncAt: null,
  lastError: null,
  stats: null,
  settings: { importWatchedHistory: true, syncWatchlist: true },
};

const pindle = createTrackerService('pindle', { playbacks: '/playing', removePlayback: '/playing/remove' }, (force) =>
  force ? { force } : {},
);

export const pindleService: TrackerService = {
  ...pindle,
  async getStatus() {
    try {
      return await pindle.getStatus();
    } catch (error) {
      // A backend without this tracker responds with 404.
      if (failureStatus(error) === 404) return NOT_OFFERED;
      throw error;
    }
  },
};

export const TRACKER_CLIENTS: Readonly<Record<TrackerId, TrackerService>> = {
  simkl: simklService,
  pindle: pindleService,
};
