import { fetchCompanion } from '#/platform/launch';
import { streamJsonLines } from './streamChunks';

/** Streams torrents while they download. Structured data is passed as JSON strings. */
export interface P2pModule {
  available(): Promise<boolean>;
  options(): Promise<string>;
  start(profile: string, cacheBytes: number): Promise<string>;
  /** `request` names the torrent and the file in it. Returns the stream's id or an error. */
  open(request: string): Promise<string>;
  status(id: string): Promise<string>;
  close(id: string): Promise<void>;
  closeAll(): Promise<void>;
  /** Returns the number of bytes freed, or a negative number while something is playing. */
  clearCache(): Promise<number>;
  cacheUsage(): Promise<number>;
}

async function ask(path: string, request: object = {}): Promise<string> {
  const { response, done } = await fetchCompanion(`/torrents/${path}`, { body: JSON.stringify(request) });
  const text = await response.text().finally(done);
  if (!response.ok) throw new Error(`The torrent engine answered with ${response.status}`);
  return text;
}

/**
 * By stream id, the controller that aborts the stream's `open` request. The companion closes the stream when the page
 * stops reading the response.
 */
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
    const { response, done } = await fetchCompanion('/torrents/open', { body: request, signal: lifeline.signal });
    const lines = streamJsonLines<{ id?: string; error?: string }>(response);
    const { value } = await lines.next();
    const { id, error = 'open_failed' } = value ?? {};
    if (!id) {
      done();
      return JSON.stringify({ error });
    }
    lifelines.set(id, lifeline);
    // The response ends when the stream is closed.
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
