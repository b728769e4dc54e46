import { createStore } from 'zustand';
import type { AddonStream } from '#/addons/addonTypes';
import { fetchNetworkState, type NetworkState } from '#/core/network';
import { reportPlaybackError } from '#/core/reports/telemetry';
import { isWebPage } from '#/core/requests/webPage';
import { addSecretBases } from '#/core/servers/secretBases';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord, type Fields, textOrNull } from '#/core/values/records';
import { nativeModules } from '#/platform/device/nativeModules';
import { type HttpFunction, httpRequest } from '#/platform/http';
import type { P2pModule } from '#/platform/transfers/p2p';
import { type P2pCancelToken, type P2pResolveOutcome, P2pSession } from './P2pSession';
import {
  cacheBytesFor,
  normalizeServerUrl,
  type P2pSource,
  p2pSourceOf,
  p2pTelemetryContext,
  serverStreamUrl,
} from './p2pSources';

const SETTINGS_KEY = 'kinzo.p2p.v1';
const SERVERS_KEY = 'kinzo.streamingServers.v1';
const HEARTBEAT_TIMEOUT_MS = 3000;
/** Limit for a streaming server's response to `/heartbeat`, which is normally much smaller. */
const MAX_RESPONSE_BYTES = 64 * 1024;

/** Settings for torrents. They belong to the device, not to a user's profile. */
interface P2pSettings {
  /** The user has agreed to share with peers. */
  enabled: boolean;
  /** The engine's speed setting, such as "fast". Null, or a value that the engine doesn't offer, means its default. */
  profile: string | null;
  cache: string | null;
  useMobileData: boolean;
}

interface P2pEngineOptions {
  profiles: string[];
  caches: string[];
  defaultProfile: string;
  defaultCache: string;
}

export type StreamingServerStatus = 'online' | 'offline';

/** Everything that decides whether and how a torrent can play. */
export interface P2pState {
  settings: P2pSettings;
  /** Whether the device has a working torrent engine. False until the engine has confirmed it. */
  engineAvailable: boolean;
  options: P2pEngineOptions | null;
  servers: string[];
  /** Status by server URL, for servers that were checked since the app started. */
  serverStatus: Record<string, StreamingServerStatus | undefined>;
  /** Hashes of torrents for which no peers were found since the app started. */
  noSharers: string[];
}

/** An unchecked server counts as online. */
const hasServer = ({ servers, serverStatus }: P2pState): boolean =>
  servers.some((server) => serverStatus[server] !== 'offline');

/** Whether torrents can play, apart from the user's consent. */
export const offersP2p = (state: P2pState): boolean => state.engineAvailable || hasServer(state);

/** Whether torrents can play without asking for consent. */
export const canPlayP2p = (state: P2pState): boolean =>
  (state.engineAvailable && state.settings.enabled) || hasServer(state);

export const wasNoSharers = ({ noSharers }: P2pState, stream: AddonStream): boolean =>
  noSharers.length > 0 && noSharers.includes(p2pSourceOf(stream)?.infoHash ?? '');

export function effectiveChoices({ settings, options }: P2pState): { profile: string; cache: string } {
  return {
    profile: options?.profiles.find((id) => id === settings.profile) ?? options?.defaultProfile ?? 'balanced',
    cache: options?.caches.find((id) => id === settings.cache) ?? options?.defaultCache ?? 'gb1',
  };
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'string') : [];
const readResponse = (json: string): Fields => asRecord(JSON.parse(json));

function readSettings(stored: unknown): P2pSettings {
  const { enabled, profile, cache, useMobileData } = asRecord(stored);
  return {
    enabled: enabled === true,
    profile: textOrNull(profile),
    cache: textOrNull(cache),
    useMobileData: useMobileData === true,
  };
}

const readOptions = (response: Fields): P2pEngineOptions => ({
  profiles: texts(response.profiles),
  caches: texts(response.caches),
  defaultProfile: textOrNull(response.default_profile) ?? 'balanced',
  defaultCache: textOrNull(response.default_cache) ?? 'gb1',
});

interface P2pDependencies {
  /** Undefined on devices without a torrent engine. */
  engine: P2pModule | undefined;
  storage: KeyValueStorage;
  http: HttpFunction;
  readNetwork(): Promise<NetworkState>;
  report: typeof reportPlaybackError;
}

/** The only code that uses the torrent engine and the user's streaming servers. */
export function createP2pService({ engine, storage, http, readNetwork, report }: P2pDependencies) {
  const store = createStore<P2pState>(() => ({
    settings: readSettings(storage.getJSON(SETTINGS_KEY)),
    engineAvailable: false,
    options: null,
    servers: texts(storage.getJSON(SERVERS_KEY)),
    serverStatus: {},
    noSharers: [],
  }));
  const { getState, setState } = store;
  const session = new P2pSession(async (id) => engine?.close(id));
  /** The player's torrent. `url` is what the player was given, `openUrl` the current one after reopening. */
  let playing: { url: string; openUrl: string; stream: AddonStream; token: P2pCancelToken } | null = null;
  let opening: Promise<unknown> = Promise.resolve();
  const reported = new Set<string>();

  const availability = (engine?.available().catch(() => false) ?? Promise.resolve(false)).then((engineAvailable) => {
    setState({ engineAvailable });
    return engineAvailable;
  });

  function keep(key: string, value: unknown): void {
    try {
      storage.setJSON(key, value);
    } catch {
      // A value that can't be stored still applies until the app is closed.
    }
  }

  function setServers(servers: string[]): void {
    keep(SERVERS_KEY, servers);
    setState({ servers });
  }

  async function loadOptions(): Promise<void> {
    if (!engine || getState().options || !(await availability)) return;
    try {
      setState({ options: readOptions(readResponse(await engine.options())) });
    } catch {
      // On failure, the defaults apply until the next call tries again.
    }
  }

  async function checkServer(server: string): Promise<StreamingServerStatus> {
    const request = { url: `${server}/heartbeat`, timeoutMs: HEARTBEAT_TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES };
    const response = await http(request).catch(() => null);
    const isOnline = response && response.status >= 200 && response.status < 300 && !isWebPage(response);
    const status = isOnline ? 'online' : 'offline';
    setState(({ serverStatus }) => ({ serverStatus: { ...serverStatus, [server]: status } }));
    return status;
  }

  async function openInEngine(module: P2pModule, source: P2pSource, videoId: string | undefined): Promise<string> {
    await loadOptions();
    const { profile, cache } = effectiveChoices(getState());
    const started = readResponse(await module.start(profile, cacheBytesFor(cache)));
    if (started.error) throw new Error(`engine: ${started.error}`);
    const { infoHash, fileIdx, fileName = null, trackers } = source;
    const request = {
      info_hash: infoHash,
      file_idx: fileIdx,
      file_name: fileName,
      trackers,
      ...(fileIdx === null && { video_id: videoId }),
    };
    const { id, error = 'open_failed' } = readResponse(await module.open(JSON.stringify(request)));
    if (!id) throw new Error(`engine: ${error}`);
    return String(id);
  }

  async function openAndWait(
    stream: AddonStream,
    token: P2pCancelToken,
    onProgress: (peers: number, bytesPerSecond: number) => void,
    knownAs?: string,
  ): Promise<P2pResolveOutcome> {
    const source = p2pSourceOf(stream);
    if (!source || !engine) throw new Error('not a P2P source');
    const outcome = await session.resolve(
      {
        open: () => openInEngine(engine, source, stream.foundForId),
        status: async (id) => readResponse(await engine.status(id)),
      },
      token,
      (status) => onProgress(Number(status.peers_live) || 0, Number(status.down_bps) || 0),
    );
    if (outcome.kind === 'play') {
      const { url } = outcome;
      addSecretBases([/^https?:\/\/[^/]+/i.exec(url)?.[0]]);
      reportOnce('ready', outcome.status);
      setState(({ noSharers }) => ({ noSharers: noSharers.filter((hash) => hash !== source.infoHash) }));
      playing = { url: knownAs ?? url, openUrl: url, stream, token: { cancelled: false } };
    } else if (outcome.kind === 'no-sharers') {
      reportOnce('no_sharers', outcome.status);
      setState(({ noSharers }) => ({ noSharers: [...noSharers, source.infoHash] }));
    }
    return outcome;
  }

  function reportOnce(message: string, status: Fields): void {
    if (reported.has(message)) return;
    reported.add(message);
    report({ errorType: 'p2p_info', message, stage: 'p2p', context: p2pTelemetryContext(status) });
  }

  return {
    store,
    p2pAvailable: (): Promise<boolean> => availability,
    loadOptions,
    checkServer,

    saveP2pSettings(patch: Partial<P2pSettings>): void {
      const settings = { ...getState().settings, ...patch };
      keep(SETTINGS_KEY, settings);
      if (patch.enabled === false) {
        session.forget();
        playing = null;
        // Errors are ignored, since an unreachable engine shares nothing.
        if (getState().engineAvailable) engine?.closeAll().catch(() => {});
      }
      setState({ settings });
    },

    p2pNetworkOk: async (): Promise<boolean> => getState().settings.useMobileData || (await readNetwork()).isWifi,

    p2pCacheUsage: async (): Promise<number> => (await engine?.cacheUsage().catch(() => 0)) ?? 0,

    /** Resolves to the number of freed bytes, or to the reason for failing. */
    async clearP2pCache(): Promise<number | 'busy' | 'failed'> {
      const freed = await engine?.clearCache().catch(() => undefined);
      if (freed === undefined || Number.isNaN(freed)) return 'failed';
      return freed < 0 ? 'busy' : freed;
    },

    /** Returns the normalized URL, or null if `text` isn't a valid address. */
    addServer(text: string): string | null {
      const server = normalizeServerUrl(text);
      const { servers } = getState();
      if (server && !servers.includes(server)) setServers([...servers, server]);
      return server;
    },

    removeServer(server: string): void {
      const { servers, serverStatus } = getState();
      setState({ serverStatus: { ...serverStatus, [server]: undefined } });
      setServers(servers.filter((other) => other !== server));
    },

    /** The stream's URL on the first server that responds. Servers are tried one after the other. */
    async reachableServerUrlFor(stream: AddonStream): Promise<string | null> {
      const source = p2pSourceOf(stream);
      if (!source) return null;
      for (const server of getState().servers) {
        if ((await checkServer(server)) === 'offline') continue;
        addSecretBases([server]);
        return serverStreamUrl(server, source);
      }
      return null;
    },

    /** Opens the stream in the torrent engine and waits until it can play. Rejects if the engine reports an error. */
    resolveP2pUrl(
      stream: AddonStream,
      token: P2pCancelToken,
      onProgress: (peers: number, bytesPerSecond: number) => void,
    ): Promise<P2pResolveOutcome> {
      const outcome = openAndWait(stream, token, onProgress);
      opening = outcome.catch(() => {});
      return outcome;
    },

    /**
     * Reopens the torrent that the player got as `url`, after the engine has dropped it: the engine restarted, its disk
     * was full, or another torrent was tried. Resolves to null if playback can't continue.
     */
    async reopenP2pUrl(url: string): Promise<P2pResolveOutcome | null> {
      if (playing?.url !== url) return null;
      await opening;
      // Another torrent may have replaced it meanwhile.
      if (playing?.url !== url) return null;
      const { stream, token } = playing;
      return openAndWait(stream, token, () => {}, url).catch(() => null);
    },

    /** Call when the player no longer needs `url`. Ignored unless it belongs to the current torrent. */
    releaseP2pUrl(url: string): void {
      if (playing?.url !== url) return;
      playing.token.cancelled = true;
      session.release(playing.openUrl);
      playing = null;
    },
  };
}

export type P2pService = ReturnType<typeof createP2pService>;

export const p2pService = createP2pService({
  engine: nativeModules.KinzoP2p,
  storage,
  http: httpRequest,
  readNetwork: fetchNetworkState,
  report: reportPlaybackError,
});
