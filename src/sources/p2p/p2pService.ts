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
/** More than a server says of itself. */
const MAX_RESPONSE_BYTES = 64 * 1024;

/** Of the device, not of a profile. */
interface P2pSettings {
  /** The user has agreed to share with peers. */
  enabled: boolean;
  /** Null, or one that the engine does not offer, is the engine's default. */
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

/** All that decides whether and how a torrent can play. */
export interface P2pState {
  settings: P2pSettings;
  /** False until the engine has said so. */
  engineAvailable: boolean;
  options: P2pEngineOptions | null;
  servers: string[];
  /** Of those that were checked in this run. */
  serverStatus: Record<string, StreamingServerStatus | undefined>;
  /** The hashes of torrents that nobody shared in this run. */
  noSharers: string[];
}

/** A server counts until a check has failed. */
const hasServer = ({ servers, serverStatus }: P2pState): boolean =>
  servers.some((server) => serverStatus[server] !== 'offline');

/** At most the user's consent is missing. */
export const offersP2p = (state: P2pState): boolean => state.engineAvailable || hasServer(state);

/** Without asking anything. */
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
  /** Some devices have none. */
  engine: P2pModule | undefined;
  storage: KeyValueStorage;
  http: HttpFunction;
  readNetwork(): Promise<NetworkState>;
  report: typeof reportPlaybackError;
}

/** The one place that talks to the torrent engine and to the user's streaming servers. */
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
  /** What the player has of the engine: the address that it was given, and the one under which the torrent is open now. */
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
      // The choice still holds for this run.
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
      // The usual defaults hold, and the next call asks again.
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

  async function openInEngine(module: P2pModule, source: P2pSource): Promise<string> {
    await loadOptions();
    const { profile, cache } = effectiveChoices(getState());
    const started = readResponse(await module.start(profile, cacheBytesFor(cache)));
    if (started.error) throw new Error(`engine: ${started.error}`);
    const { infoHash, fileIdx, fileName = null, trackers } = source;
    const request = { info_hash: infoHash, file_idx: fileIdx, file_name: fileName, trackers };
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
      { open: () => openInEngine(engine, source), status: async (id) => readResponse(await engine.status(id)) },
      token,
      (status) => onProgress(Number(status.peers_live) || 0, Number(status.down_bps) || 0),
    );
    if (outcome.kind === 'play') {
      const { url } = outcome;
      addSecretBases([/^https?:\/\/[^/]+/i.exec(url)?.[0]]);
      reportOnce('ready', outcome.status);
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
        // An engine that can't be reached shares nothing.
        if (getState().engineAvailable) engine?.closeAll().catch(() => {});
      }
      setState({ settings });
    },

    p2pNetworkOk: async (): Promise<boolean> => getState().settings.useMobileData || (await readNetwork()).isWifi,

    p2pCacheUsage: async (): Promise<number> => (await engine?.cacheUsage().catch(() => 0)) ?? 0,

    /** The freed bytes, or why there are none. */
    async clearP2pCache(): Promise<number | 'busy' | 'failed'> {
      const freed = await engine?.clearCache().catch(() => undefined);
      if (freed === undefined || Number.isNaN(freed)) return 'failed';
      return freed < 0 ? 'busy' : freed;
    },

    /** The address as it is listed; null when the text is none. */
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

    /** Where the first server that answers would play the stream. They are asked one after the other. */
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

    /** Opens the stream in the engine and waits until it can play. Fails when the engine does not answer as it should. */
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
     * Opens the torrent again that the player was given under `url`, after the engine has ended it: it has started anew, its
     * disk was full, or another torrent was tried. Null when it can't go on.
     */
    async reopenP2pUrl(url: string): Promise<P2pResolveOutcome | null> {
      if (playing?.url !== url) return null;
      await opening;
      // What was tried may play now in its place.
      if (playing?.url !== url) return null;
      const { stream, token } = playing;
      return openAndWait(stream, token, () => {}, url).catch(() => null);
    },

    /** The player is done with an address. Any but that of the current torrent is ignored. */
    releaseP2pUrl(url: string | null | undefined): void {
      if (!playing || playing.url !== url) return;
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
