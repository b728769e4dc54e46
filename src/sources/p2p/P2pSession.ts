import { systemClock, wait } from '#/core/clock';
import type { Fields } from '#/core/values/records';

const POLL_MS = 250;

/** Set `cancelled` to true to stop waiting for a torrent. */
export interface P2pCancelToken {
  cancelled: boolean;
}

export type P2pResolveOutcome =
  | { kind: 'play'; url: string; status: Fields }
  | { kind: 'no-sharers'; status: Fields }
  | { kind: 'failed' | 'no-space' | 'cancelled' };

interface EngineSteps {
  /** Resolves to the new stream's id. */
  open(): Promise<string>;
  status(id: string): Promise<Fields>;
}

/** The torrent engine's current stream. If it is closed or replaced while `resolve` waits for it, the wait ends. */
export class P2pSession {
  private current: { id: string; url?: string } | null = null;
  /** Incremented whenever the current stream is dropped, even while it is still opening. */
  private generation = 0;

  constructor(
    private readonly closeStream: (id: string) => Promise<void>,
    private readonly sleep = (ms: number) => wait(systemClock, ms),
  ) {}

  /** Drops the current stream without closing it, for callers that close all streams themselves. */
  forget(): void {
    this.generation += 1;
    this.current = null;
  }

  release(url: string): void {
    if (url === this.current?.url) void this.closeCurrent();
  }

  /** Opens a stream and waits until it can play, without a timeout. On any other outcome, closes the stream. */
  async resolve(
    steps: EngineSteps,
    token: P2pCancelToken,
    onStatus: (status: Fields) => void,
  ): Promise<P2pResolveOutcome> {
    const closing = this.closeCurrent();
    const { generation } = this;
    const isWanted = () => generation === this.generation && !token.cancelled;
    await closing;

    const id = await steps.open();
    if (!isWanted()) {
      await this.close(id);
      return { kind: 'cancelled' };
    }
    const stream: { id: string; url?: string } = { id };
    this.current = stream;
    try {
      while (isWanted()) {
        const status = await steps.status(id);
        if (!isWanted()) break;
        onStatus(status);
        if (status.phase === 'ready') {
          stream.url = String(status.url);
          return { kind: 'play', url: stream.url, status };
        }
        if (status.phase === 'failed') return { kind: status.verdict === 'no_space' ? 'no-space' : 'failed' };
        if (status.verdict === 'no_sharers') return { kind: 'no-sharers', status };
        await this.sleep(POLL_MS);
      }
      return { kind: 'cancelled' };
    } finally {
      if (this.current === stream && !stream.url) await this.closeCurrent();
    }
  }

  private async closeCurrent(): Promise<void> {
    const id = this.current?.id;
    this.forget();
    if (id !== undefined) await this.close(id);
  }

  /** Ignores errors, since a stream that can't be closed has already ended. */
  private close(id: string): Promise<void> {
    return this.closeStream(id).catch(() => {});
  }
}
