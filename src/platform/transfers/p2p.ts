import { askDevice } from '#/platform/launch';
import { streamLines } from './streamChunks';

/** Plays torrents while they come in. Everything that is not a plain value travels as JSON text. */
export interface P2pModule {
  available(): Promise<boolean>;
  options(): Promise<string>;
  start(profile: string, cacheBytes: number): Promise<string>;
  /** Names the torrent and the file in it; the answer has the stream's id, or an error. */
  open(request: string): Promise<string>;
  status(id: string): Promise<string>;
  close(id: string): Promise<void>;
  closeAll(): Promise<void>;
  /** The freed bytes; negative while something plays. */
  clearCache(): Promise<number>;
  cacheUsage(): Promise<number>;
}

async function ask(path: string, request: object = {}): Promise<string> {
  const { response, done } = await askDevice(`/torrents/${path}`, { body: JSON.stringify(request) });
  const text = await response.text().finally(done);
  if (!response.ok) throw new Error(`The torrent engine answered with ${response.status}`);
  return text;
}

/** The companion keeps a stream as long as this page reads the answer that opened it. */
const lifelines = new Map<string, AbortController>();

function cut(id: string): void {
  lifelines.get(id)?.abort();
  lifelines.delete(id);
}

export const p2p: P2pModule = {
  available: () =>
    ask('options').then(
      () => true,
      () => false,
    ),
  options: () => ask('options'),
  start: (profile, cacheBytes) => ask('start', { profile, cacheBytes }),
  async open(request) {
    const lifeline = new AbortController();
    const { response, done } = await askDevice('/torrents/open', { body: request, signal: lifeline.signal });
    const lines = streamLines<{ id?: string; error?: string }>(response);
    const { value } = await lines.next();
    const { id, error = 'open_failed' } = value ?? {};
    if (!id) {
      done();
      return JSON.stringify({ error });
    }
    lifelines.set(id, lifeline);
    // Read on to its end, which comes with the stream's own.
    lines.next().then(done, done);
    return JSON.stringify({ id });
  },
  status: (id) => ask('status', { id }),
  async close(id) {
    await ask('close', { id }).finally(() => cut(id));
  },
  async closeAll() {
    await ask('close-all').finally(() => [...lifelines.keys()].forEach(cut));
  },
  clearCache: async () => Number(await ask('clear')),
  cacheUsage: async () => Number(await ask('usage')),
};
