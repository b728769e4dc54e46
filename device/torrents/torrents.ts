import { randomBytes } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough, Readable } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type WebTorrent from 'webtorrent';
import { rangeResponse } from '../../server/byteRange';
import { freeSpace } from '../freeSpace';
import { sendStream } from '../sendStream';
import { PieceStore } from './pieceStore';
import { TorrentStream } from './torrentStream';
import type { TorrentOptions, TorrentRequest, TorrentStatus } from './wire';

/** Maximum number of peers, by profile. */
const CONNECTIONS: Record<string, number> = { balanced: 55, fast: 120, maximum: 250 };
const OPTIONS: TorrentOptions = {
  profiles: Object.keys(CONNECTIONS),
  caches: ['off', 'gb1', 'gb2', 'gb5', 'gb10'],
  default_profile: 'balanced',
  default_cache: 'gb1',
};
const DEFAULT_CACHE_BYTES = 1024 ** 3;
/** Share of the available space that pieces may use, so that the disk never fills up. */
const MAX_DISK_SHARE = 0.8;
const TIMEOUT_MS = 30_000;
/** The idle client keeps running for a while, since another film then starts sooner. */
const STOP_CLIENT_AFTER_MS = 60_000;
/** How long pieces are kept, in case the film is reopened. */
const KEEP_PIECES_MS = 5 * 60_000;

interface Torrents {
  control: Hono;
  /** Serves films to clients with a stream's ID. */
  bytes: Hono;
  stop(): Promise<void>;
}

interface KeptPieces {
  hash: string;
  metadata: Buffer;
  store: PieceStore;
  timer: NodeJS.Timeout;
}

/**
 * Plays torrents while they download. `ownAddress` returns the companion's URL, and `reservedBytes` how many bytes
 * running downloads still need on the disk of `home`.
 */
export function createTorrents(
  home: string,
  ownAddress: () => string,
  reservedBytes: () => Promise<number>,
  timeoutMs = TIMEOUT_MS,
): Torrents {
  const folder = join(home, 'torrents');
  const ownFolder = join(folder, String(process.pid));
  /** Keyed by a random ID for each page that plays a film. Pages that play the same film share a stream. */
  const streams = new Map<string, TorrentStream>();
  /** IDs of streams that ended because the disk was full. */
  const lackedSpace = new Set<string>();
  let client: Promise<WebTorrent> | null = null;
  let connections = CONNECTIONS.balanced!;
  let cacheBytes = DEFAULT_CACHE_BYTES;
  let kept: KeptPieces | null = null;
  let stopTimer: NodeJS.Timeout | undefined;
  let count = 0;
  let changes: Promise<unknown> = Promise.resolve();
  const hasTidied = removeLeftovers(folder);

  /** Opens and closes streams one at a time, since the engine refuses a torrent that it is still closing. */
  function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = changes.then(change);
    changes = result.catch(() => {});
    return result;
  }

  async function startClient(): Promise<WebTorrent> {
    const { default: Client } = await import('./engine');
    // `lsd` (finds peers in the local network) and `utp` (a transport over UDP) are off, since an error in one of them
    // would end the whole torrent.
    const started = new Client({ maxConns: connections, lsd: false, utp: false });
    started.on('error', (error: Error) => {
      console.warn('The torrent engine stopped:', error.message);
      client = null;
    });
    return started;
  }

  async function stopIdleClient(): Promise<void> {
    clearTimeout(stopTimer);
    const idleClient = await client?.catch(() => null);
    if (!idleClient || streams.size > 0) return;
    client = null;
    await new Promise<void>((resolve) => idleClient.destroy(resolve));
  }

  async function clearKept(): Promise<number> {
    if (!kept) return 0;
    const { store, timer } = kept;
    kept = null;
    clearTimeout(timer);
    const { bytes } = store;
    await store.clear();
    return bytes;
  }

  async function cacheLimit(heldBytes: number): Promise<number> {
    const available = heldBytes + (await freeSpace(home)) - (await reservedBytes());
    return Math.min(cacheBytes, available * MAX_DISK_SHARE);
  }

  async function openStream(request: TorrentRequest): Promise<TorrentStream> {
    clearTimeout(stopTimer);
    for (const [id, other] of streams) {
      if (other.plays(request)) return other;
      if (other.request.info_hash === request.info_hash) await leaveStream(id);
    }
    const keptFilm = kept?.hash === request.info_hash ? kept : null;
    if (keptFilm) {
      clearTimeout(keptFilm.timer);
      kept = null;
      // If there is space for both, another film keeps its pieces until this one can play, since the viewer may return.
    } else if ((await cacheLimit(0)) < cacheBytes) await clearKept();
    await hasTidied;
    const store = keptFilm?.store ?? new PieceStore(join(ownFolder, String(count++)), cacheLimit);
    await store.updateLimit();
    client ??= startClient();
    return new TorrentStream({
      client: await client,
      request,
      store,
      metadata: keptFilm?.metadata ?? null,
      timeoutMs,
      onReady: clearKept,
    });
  }

  async function joinStream(request: TorrentRequest): Promise<{ id: string; stream: TorrentStream }> {
    const stream = await openStream(request);
    const id = randomBytes(18).toString('base64url');
    streams.set(id, stream);
    return { id, stream };
  }

  /** Removes a page from its stream. The stream ends when no page is left. */
  async function leaveStream(id: string): Promise<void> {
    const stream = streams.get(id);
    if (!stream) return;
    streams.delete(id);
    if (stream.lacksSpace) lackedSpace.add(id);
    if ([...streams.values()].includes(stream)) return;
    const { request, metadata, store } = stream;
    await stream.end();
    // On a full disk, the pieces are deleted at once. A torrent that never started doesn't replace the kept film.
    if (metadata && !stream.lacksSpace && !kept)
      kept = { hash: request.info_hash, metadata, store, timer: setTimeout(clearKept, KEEP_PIECES_MS).unref() };
    else await store.clear();
    clearTimeout(stopTimer);
    stopTimer = setTimeout(stopIdleClient, STOP_CLIENT_AFTER_MS).unref();
  }

  async function endAll(): Promise<void> {
    for (const id of streams.keys()) await leaveStream(id);
    await stopIdleClient();
  }

  const control = new Hono();
  control.post('/options', (context) => context.json(OPTIONS));
  control.post('/start', async (context) => {
    const wanted = await context.req.json<{ profile: string; cacheBytes: number }>();
    connections = CONNECTIONS[wanted.profile] ?? CONNECTIONS.balanced!;
    cacheBytes = Number(wanted.cacheBytes) || DEFAULT_CACHE_BYTES;
    try {
      client ??= startClient();
      (await client).maxConns = connections;
      return context.json({});
    } catch (error) {
      client = null;
      return context.json({ error: (error as Error).message });
    }
  });
  // The stream stays open while the page reads this response, which begins with the stream's ID.
  control.post('/open', async (context) => {
    const request = await context.req.json<TorrentRequest>();
    if (!/^[0-9a-f]{40}$/.test(request.info_hash)) return context.text(`{"error":"bad_hash"}\n`);
    const { id, stream } = await inTurn(() => joinStream(request));
    const output = new PassThrough();
    output.write(`${JSON.stringify({ id })}\n`);
    const endOutput = () => output.end();
    stream.ended.addEventListener('abort', endOutput);
    output.once('close', () => {
      stream.ended.removeEventListener('abort', endOutput);
      return inTurn(() => leaveStream(id));
    });
    return sendStream(context, output, { 'cache-control': 'no-store' });
  });
  const idIn = async (context: Context) => (await context.req.json<{ id: string }>()).id;
  control.post('/status', async (context) => {
    const id = await idIn(context);
    const stream = streams.get(id);
    const failed: Partial<TorrentStatus> = { phase: 'failed', verdict: lackedSpace.has(id) ? 'no_space' : undefined };
    if (!stream) return context.json(failed);
    const { name = '', offset } = stream.file ?? {};
    // Reopening a film only changes the query, since the page remembers subtitle offsets by the rest of the URL.
    const path = `${stream.request.info_hash}/${offset}/${encodeURIComponent(name)}`;
    return context.json(stream.status(`${ownAddress()}/torrent/${path}?id=${id}`));
  });
  control.post('/close', async (context) => {
    const id = await idIn(context);
    await inTurn(() => leaveStream(id));
    return context.json(null);
  });
  control.post('/close-all', async (context) => {
    await inTurn(endAll);
    return context.json(null);
  });
  control.post('/clear', async (context) => context.json(streams.size > 0 ? -1 : await clearKept()));
  control.post('/usage', (context) => {
    const stores = [...new Set(streams.values()), ...(kept ? [kept] : [])].map(({ store }) => store.bytes);
    return context.json(stores.reduce((sum, bytes) => sum + bytes, 0));
  });

  const bytes = new Hono();
  bytes.on(['GET', 'HEAD'], '/:hash/:offset/:name', (context) => {
    const stream = streams.get(context.req.query('id') ?? '');
    if (!stream?.file) return context.notFound();
    const { name, length } = stream.file;
    const { status, headers, part } = rangeResponse(name, length, context.req.header('range'));
    if (!part || context.req.method === 'HEAD') return new Response(null, { status, headers });
    const leaving = new AbortController();
    (context.env as HttpBindings).outgoing.once('close', () => leaving.abort());
    const film = Readable.from(stream.read(part.start, part.end, leaving.signal), { objectMode: false });
    return sendStream(context, film, headers, status);
  });

  return {
    control,
    bytes,
    async stop() {
      await inTurn(endAll);
      await clearKept();
      await rm(ownFolder, { recursive: true, force: true });
    },
  };
}

function isOtherProcess(pid: number): boolean {
  // A leftover folder can have this process's own ID: in a container, the ID is the same at each start.
  if (pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

/** Deletes the pieces of killed companions. Each folder is named after its process ID. */
async function removeLeftovers(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    if (!isOtherProcess(Number(name))) await rm(join(folder, name), { recursive: true, force: true }).catch(() => {});
  }
}
