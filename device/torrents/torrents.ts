import { randomBytes } from 'node:crypto';
import { readdir, rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough, Readable } from 'node:stream';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type WebTorrent from 'webtorrent';
import { serveRange } from '../../server/byteRange';
import { sendStream } from '../sendStream';
import { PieceStore } from './pieceStore';
import { TorrentStream } from './torrentStream';
import type { TorrentOptions, TorrentRequest, TorrentStatus } from './wire';

/** How many peers are asked at once. */
const CONNECTIONS: Record<string, number> = { balanced: 55, fast: 120, maximum: 250 };
const OPTIONS: TorrentOptions = {
  profiles: Object.keys(CONNECTIONS),
  caches: ['off', 'gb1', 'gb2', 'gb5', 'gb10'],
  default_profile: 'balanced',
  default_cache: 'gb1',
};
const DEFAULT_CACHE_BYTES = 1024 ** 3;
/** The user's disk is never filled to the brim. */
const MOST_OF_THE_DISK = 0.8;
const TIMEOUT_MS = 30_000;
/** The engine knows its way through the network for a while after a film: another one then starts sooner. */
const REST_AFTER_MS = 60_000;
/** Whoever comes back to a film so soon finds what had come in. */
const KEPT_MS = 5 * 60_000;

interface Torrents {
  control: Hono;
  /** The films' bytes, for whoever holds a stream's id. */
  bytes: Hono;
  stop(): Promise<void>;
}

interface KeptPieces {
  hash: string;
  metadata: Buffer;
  store: PieceStore;
  timer: NodeJS.Timeout;
}

/** Plays torrents while they come in. `ownAddress` tells where this companion listens. */
export function createTorrents(home: string, ownAddress: () => string, timeoutMs = TIMEOUT_MS): Torrents {
  const folder = join(home, 'torrents');
  const ownFolder = join(folder, String(process.pid));
  /** Pages that play the same film share its stream, each under an id of its own. */
  const streams = new Map<string, TorrentStream>();
  /** The ids of those that have ended because the disk was full. */
  const lackedSpace = new Set<string>();
  let client: Promise<WebTorrent> | null = null;
  let connections = CONNECTIONS.balanced!;
  let cacheBytes = DEFAULT_CACHE_BYTES;
  let kept: KeptPieces | null = null;
  let restTimer: NodeJS.Timeout | undefined;
  let count = 0;
  let changes: Promise<unknown> = Promise.resolve();
  const hasTidied = removeLeftovers(folder);

  /** Streams open and end one at a time: the engine refuses a torrent that it has not quite let go of. */
  function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = changes.then(change);
    changes = result.catch(() => {});
    return result;
  }

  async function startClient(): Promise<WebTorrent> {
    const { default: Client } = await import('webtorrent');
    // Other ways to find and reach peers end the whole torrent when one of them fails.
    const started = new Client({ maxConns: connections, lsd: false, utp: false });
    started.on('error', (error: Error) => {
      console.warn('The torrent engine stopped:', error.message);
      client = null;
    });
    return started;
  }

  async function restClient(): Promise<void> {
    clearTimeout(restTimer);
    const resting = await client?.catch(() => null);
    if (!resting || streams.size > 0) return;
    client = null;
    await new Promise<void>((resolve) => resting.destroy(resolve));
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

  async function openStream(request: TorrentRequest): Promise<TorrentStream> {
    clearTimeout(restTimer);
    for (const [id, other] of streams) {
      if (other.plays(request)) return other;
      if (other.hash === request.info_hash) await leaveStream(id);
    }
    const keptFilm = kept?.hash === request.info_hash ? kept : null;
    if (keptFilm) {
      clearTimeout(keptFilm.timer);
      kept = null;
    } else await clearKept();
    await hasTidied;
    const { bavail, bsize } = await statfs(home);
    const maxBytes = Math.min(cacheBytes, bavail * bsize * MOST_OF_THE_DISK);
    const store = keptFilm?.store ?? new PieceStore(join(ownFolder, String(count++)), maxBytes);
    store.maxBytes = maxBytes;
    client ??= startClient();
    return new TorrentStream({
      client: await client,
      request,
      store,
      metadata: keptFilm?.metadata ?? null,
      timeoutMs,
    });
  }

  async function joinStream(request: TorrentRequest): Promise<{ id: string; stream: TorrentStream }> {
    const stream = await openStream(request);
    const id = randomBytes(18).toString('base64url');
    streams.set(id, stream);
    return { id, stream };
  }

  /** It ends with the last page that plays it. */
  async function leaveStream(id: string): Promise<void> {
    const stream = streams.get(id);
    if (!stream) return;
    streams.delete(id);
    if (stream.lacksSpace) lackedSpace.add(id);
    if ([...streams.values()].includes(stream)) return;
    const { hash, metadata, store } = stream;
    await stream.end();
    await clearKept();
    // On a full disk its pieces are in the way.
    if (metadata && !stream.lacksSpace) kept = { hash, metadata, store, timer: setTimeout(clearKept, KEPT_MS).unref() };
    else await store.clear();
    clearTimeout(restTimer);
    restTimer = setTimeout(restClient, REST_AFTER_MS).unref();
  }

  async function endAll(): Promise<void> {
    for (const id of streams.keys()) await leaveStream(id);
    await restClient();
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
  // The stream lives as long as the page reads this answer, which begins with its id.
  control.post('/open', async (context) => {
    const request = await context.req.json<TorrentRequest>();
    if (!/^[0-9a-f]{40}$/.test(request.info_hash)) return context.text(`{"error":"bad_hash"}\n`);
    const { id, stream } = await inTurn(() => joinStream(request));
    const line = new PassThrough();
    line.write(`${JSON.stringify({ id })}\n`);
    const endLine = () => line.end();
    stream.ended.addEventListener('abort', endLine);
    line.once('close', () => {
      stream.ended.removeEventListener('abort', endLine);
      return inTurn(() => leaveStream(id));
    });
    return sendStream(context, line, { 'cache-control': 'no-store' });
  });
  const idIn = async (context: Context) => (await context.req.json<{ id: string }>()).id;
  control.post('/status', async (context) => {
    const id = await idIn(context);
    const stream = streams.get(id);
    const failed: Partial<TorrentStatus> = { phase: 'failed', ...(lackedSpace.has(id) && { verdict: 'no_space' }) };
    if (!stream) return context.json(failed);
    const name = encodeURIComponent(stream.file?.name ?? '');
    return context.json(stream.status(`${ownAddress()}/torrent/${id}/${name}`));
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
  bytes.on(['GET', 'HEAD'], '/:id/:name', (context) => {
    const stream = streams.get(context.req.param('id'));
    if (!stream?.file) return context.notFound();
    const { name, length } = stream.file;
    const { status, headers, part } = serveRange(name, length, context.req.header('range'));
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

function isOfAnother(pid: number): boolean {
  // In a container the companion has the same number at every start.
  if (pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

/** Companions that were killed leave their pieces behind, each in a folder named after its process. */
async function removeLeftovers(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    if (!isOfAnother(Number(name))) await rm(join(folder, name), { recursive: true, force: true }).catch(() => {});
  }
}
