import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { type FileHandle, open, rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { serveRange } from '../../server/byteRange';
import { isDiskFull } from '../diskFull';
import { ExternalFailure, type ExternalResponse, externalFailure } from '../externalHttp';
import { watchSilence } from '../silence';
import type { FilmFailure } from './wire';

/** Until a place in the file has come. For longer, another source or a download serves better. */
const LONGEST_WAIT_MS = 60_000;
/** After so long, the pace tells how long the rest will take. */
const PACE_MS = 5000;
const MAX_RETRIES = 5;
const CHUNK_BYTES = 256 * 1024;
/** The user's disk is never filled to the brim, whatever else grows on it meanwhile. */
const MOST_OF_THE_DISK = 0.8;
const LOOK_AT_DISK_BYTES = 4 * 1024 * 1024;
/** What may stand before a film's index, which is "moov". Its data is "mdat". */
const BEFORE_INDEX = /^(ftyp|free|skip|wide|uuid|pnot)$/;

/** The host does what it can, and the film still can't be played from there. */
export class WholeFileFailure extends Error {
  override name = 'WholeFileFailure';
  constructor(
    readonly reason: Extract<FilmFailure['cause'], 'slow' | 'space'>,
    message: string,
  ) {
    super(message);
  }
}

export function wholeFileFailure(error: unknown): WholeFileFailure | ExternalFailure {
  if (isDiskFull(error)) return new WholeFileFailure('space', 'The disk is full');
  return error instanceof WholeFileFailure ? error : externalFailure(error);
}

async function freeBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

/** Whether a file begins as an MP4 does whose index comes last: phones and cameras write it so. */
export function hasIndexLast(head: Buffer): boolean {
  let at = 0;
  while (at + 8 <= head.length) {
    const name = head.toString('latin1', at + 4, at + 8);
    if (name === 'mdat') return true;
    if (!BEFORE_INDEX.test(name)) return false;
    at += Math.max(8, head.readUInt32BE(at));
  }
  // After room that was kept for an index which did not fit in.
  return at > head.length;
}

/**
 * The whole file of a film whose host gives no parts, though its players need them. It comes in once, and is kept on the
 * disk for as long as the film is open. Its name goes as soon as it is open: whatever ends the companion leaves nothing.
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

  /** `ask` asks the host for all of it, as it was when `headers` came. */
  static async open(home: string, headers: Record<string, string>, ask: WholeFile['ask']): Promise<WholeFile> {
    const length = Number(headers['content-length']);
    const free = await freeBytes(home);
    if (length > free * MOST_OF_THE_DISK) throw new WholeFileFailure('space', 'The disk has no room for it');
    const hasRoom = async () => (await freeBytes(home)) > free * (1 - MOST_OF_THE_DISK);
    const path = join(home, `film-${randomUUID()}`);
    const file = await open(path, 'wx+');
    await rm(path);
    return new WholeFile(file, length, headers['content-type'] ?? 'video/mp4', ask, hasRoom);
  }

  /** Answers as a host that gives parts. `onBytes` hears of what comes in until the part begins. */
  async answer(
    range: string | undefined,
    signal: AbortSignal,
    onBytes: (bytes: number) => void,
  ): Promise<ExternalResponse> {
    if (this.failure instanceof WholeFileFailure) throw this.failure;
    if (this.failure) this.begin();
    const { status, headers, part } = serveRange('', this.length, range);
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
        .then(() => null, wholeFileFailure);
      if (!failure) return;
      if (retries === MAX_RETRIES || signal.aborted || failure instanceof WholeFileFailure) throw failure;
      await wait(250 * 2 ** retries, undefined, { signal });
    }
  }

  /** Each answer begins at the file's start, also after one that broke off. */
  private async receiveOnce({ headers, body }: ExternalResponse): Promise<void> {
    const silence = watchSilence(body);
    try {
      if (Number(headers['content-length']) !== this.length)
        throw new ExternalFailure('unknown', 'The file has changed');
      let at = 0;
      let nextLook = 0;
      silence.wait();
      for await (const chunk of body as AsyncIterable<Buffer>) {
        silence.rest();
        const fresh = chunk.subarray(Math.max(0, this.received - at));
        at += chunk.length;
        if (fresh.length > 0) {
          if (at > nextLook) {
            nextLook = at + LOOK_AT_DISK_BYTES;
            if (!(await this.hasRoom())) throw new WholeFileFailure('space', 'The disk is filling up');
          }
          await this.file.appendFile(fresh);
          this.received += fresh.length;
          this.changes.emit('change');
        }
        silence.wait();
      }
      if (this.received < this.length) throw new ExternalFailure('reset', 'The host ended the film too early');
    } finally {
      silence.end();
      body.destroy();
    }
  }

  private async reach(position: number, signal: AbortSignal, onBytes = (_bytes: number) => {}): Promise<void> {
    while (this.received <= position) {
      if (this.failure) throw this.failure;
      const elapsed = performance.now() - this.began.at;
      const fresh = this.received - this.began.received;
      // A host that has sent nothing yet is silent, and not slow.
      if (elapsed > PACE_MS && fresh > 0 && position - this.received > (fresh / elapsed) * LONGEST_WAIT_MS) {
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
