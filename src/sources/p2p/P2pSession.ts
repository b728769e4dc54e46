import { systemClock, wait } from '#/core/clock';
import type { Fields } from '#/core/values/records';

const POLL_MS = 250;

/** Its owner sets it to stop the wait. */
export interface P2pCancelToken {
  cancelled: boolean;
}

export type P2pResolveOutcome =
  | { kind: 'play'; url: string; status: Fields }
  | { kind: 'no-sharers'; status: Fields }
  | { kind: 'failed' | 'no-space' | 'cancelled' };

interface EngineSteps {
  /** Gives the new stream's id. */
  open(): Promise<string>;
  status(id: string): Promise<Fields>;
}

/** The one stream of the torrent engine that is current. Opening another one, or closing it, ends the wait for it. */
export class P2pSession {
  private current: { id: string; url?: string } | null = null;
  /** Raised whenever the current stream is given up, also while it is still being opened. */
  private generation = 0;

  constructor(
    private readonly closeStream: (id: string) => Promise<void>,
    private readonly sleep = (ms: number) => wait(systemClock, ms),
  ) {}

  /** For a caller that closes all streams itself. */
  forget(): void {
    this.generation += 1;
    this.current = null;
  }

  release(url: string | null | undefined): void {
    if (url && url === this.current?.url) void this.closeCurrent();
  }

  /** Waits without a time limit of its own. Whatever does not end in playing leaves no stream open. */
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

  /** A stream that can't be closed has ended already. */
  private close(id: string): Promise<void> {
    return this.closeStream(id).catch(() => {});
  }
}
