import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { rangeResponse } from '../../server/byteRange';
import { isDiskFull } from '../diskFull';
import { ExternalFailure, type ExternalResponse, toExternalFailure } from '../externalHttp';
import { freeSpace } from '../freeSpace';
import { createIdleTimeout } from '../idleTimeout';
import type { FilmFailure } from './wire';

/** Maximum wait until a requested position has arrived. Beyond that, another source or a download is better. */
const MAX_WAIT_MS = 60_000;
/** How long the speed is measured before the remaining wait is estimated. */
const MEASURE_SPEED_MS = 5000;
const MAX_RETRIES = 5;
const CHUNK_BYTES = 256 * 1024;
/** Share of the free space that the copy may use, so that the disk never fills up. */
const MAX_DISK_SHARE = 0.8;
const CHECK_DISK_EVERY_BYTES = 4 * 1024 * 1024;

/** The host works, but the film can't be played through a local copy. */
export class WholeFileFailure extends Error {
  override name = 'WholeFileFailure';
  constructor(
    readonly reason: Extract<FilmFailure['cause'], 'slow' | 'space'>,
    message: string,
  ) {
    super(message);
  }
}

export function toWholeFileFailure(error: unknown): WholeFileFailure | ExternalFailure {
  if (isDiskFull(error)) return new WholeFileFailure('space', 'The disk is full');
  return error instanceof WholeFileFailure ? error : toExternalFailure(error);
}

/**
 * Local copy of a film, for players that need ranges when the host doesn't support them. It is downloaded once and kept
 * while the film is open. The file is unlinked as soon as it is open, so that even a crash leaves nothing behind.
 */
export class WholeFile {
  private received = 0;
  private failure: Error | undefined;
  private began = { at: 0, received: 0 };
  private readonly ending = new AbortController();
  private readonly changes = new EventEmitter().setMaxListeners(0);

  private constructor(
    private readonly file: FileHandle,
    private readonly length: number,
    private readonly type: string,
    private readonly ask: (signal: AbortSignal) => Promise<ExternalResponse>,
    private readonly hasRoom: () => Promise<boolean>,
  ) {
    this.begin();
  }

  /** `ask` requests the whole file. `headers` are those of the first response. */
  static async open(home: string, headers: Record<string, string>, ask: WholeFile['ask']): Promise<WholeFile> {
    const length = Number(headers['content-length']);
    const free = await freeSpace(home);
    if (length > free * MAX_DISK_SHARE) throw new WholeFileFailure('space', 'The disk has no room for it');
    const hasRoom = async () => (await freeSpace(home)) >= free * (1 - MAX_DISK_SHARE);
    const path = join(home, `film-${randomUUID()}`);
    const file = await open(path, 'wx+');
    await rm(path);
    return new WholeFile(file, length, headers['content-type'] ?? 'video/mp4', ask, hasRoom);
  }

  /** Responds like a host that supports ranges. `onBytes` is called for data that arrives before the range begins. */
  async respond(
    range: string | undefined,
    signal: AbortSignal,
    onBytes: (bytes: number) => void,
  ): Promise<ExternalResponse> {
    if (this.failure instanceof WholeFileFailure) throw this.failure;
    if (this.failure) this.begin();
    const { status, headers, part } = rangeResponse('', this.length, range);
    if (part) await this.reach(part.start, signal, onBytes);
    const bytes = part ? this.read(part.start, part.end, signal) : [];
    const body = Readable.from(bytes, { objectMode: false });
    return { status, url: '', headers: { ...headers, 'content-type': this.type }, body };
  }

  async end(): Promise<void> {
    this.ending.abort();
    this.fail(new ExternalFailure('reset', 'The film has been closed'));
    await this.file.close();
  }

  private begin(): void {
    this.failure = undefined;
    this.began = { at: performance.now(), received: this.received };
    this.receive().catch((error: Error) => this.fail(error));
  }

  private fail(error: Error): void {
    this.failure ??= error;
    this.changes.emit('change');
  }

  private async receive(): Promise<void> {
    const { signal } = this.ending;
    for (let retries = 0; ; retries++) {
      const failure = await this.ask(signal)
        .then((response) => this.receiveOnce(response))
        .then(() => null, toWholeFileFailure);
      if (!failure) return;
      if (retries === MAX_RETRIES || signal.aborted || failure instanceof WholeFileFailure) throw failure;
      await wait(250 * 2 ** retries, undefined, { signal });
    }
  }

  /** Every response begins at the file's start, so a retry skips the bytes received before. */
  private async receiveOnce({ headers, body }: ExternalResponse): Promise<void> {
    const idleTimeout = createIdleTimeout(body);
    try {
      if (Number(headers['content-length']) !== this.length)
        throw new ExternalFailure('unknown', 'The file has changed');
      let at = 0;
      let nextCheck = 0;
      idleTimeout.start();
      for await (const chunk of body as AsyncIterable<Buffer>) {
        idleTimeout.pause();
        const fresh = chunk.subarray(Math.max(0, this.received - at));
        at += chunk.length;
        if (fresh.length > 0) {
          if (at > nextCheck) {
            nextCheck = at + CHECK_DISK_EVERY_BYTES;
            if (!(await this.hasRoom())) throw new WholeFileFailure('space', 'The disk is filling up');
          }
          await this.file.appendFile(fresh);
          this.received += fresh.length;
          this.changes.emit('change');
        }
        idleTimeout.start();
      }
      if (this.received < this.length) throw new ExternalFailure('reset', 'The host ended the film too early');
    } finally {
      idleTimeout.end();
      body.destroy();
    }
  }

  private async reach(position: number, signal: AbortSignal, onBytes = (_bytes: number) => {}): Promise<void> {
    while (this.received <= position) {
      if (this.failure) throw this.failure;
      const elapsed = performance.now() - this.began.at;
      const fresh = this.received - this.began.received;
      // If no data has arrived at all, there is no speed to judge, and `createIdleTimeout` ends the request.
      if (elapsed > MEASURE_SPEED_MS && fresh > 0 && position - this.received > (fresh / elapsed) * MAX_WAIT_MS) {
        this.fail(new WholeFileFailure('slow', 'The host sends whole files only, and this one takes too long'));
        this.ending.abort();
      } else {
        const before = this.received;
        await once(this.changes, 'change', { signal });
        onBytes(this.received - before);
      }
    }
  }

  private async *read(start: number, end: number, signal: AbortSignal): AsyncGenerator<Buffer> {
    for (let at = start; at <= end; ) {
      await this.reach(at, signal);
      const size = Math.min(CHUNK_BYTES, this.received - at, end + 1 - at);
      const { buffer, bytesRead } = await this.file.read(Buffer.alloc(size), 0, size, at);
      yield buffer.subarray(0, bytesRead);
      at += bytesRead;
    }
  }
}
