import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { ChunkStore } from 'webtorrent';

type Done<Result = void> = (error: Error | null, result?: Result) => void;

interface HeldPiece {
  /** Position in the file, in pieces. */
  slot: number;
  length: number;
}

/** Stores a torrent's pieces in one file of limited size. New pieces replace the least recently used ones. */
export class PieceStore implements ChunkStore {
  /** Must be set before the first `put`. */
  chunkLength = 1;
  /** Sorted by last use, oldest first. */
  private readonly held = new Map<number, HeldPiece>();
  private slots = 0;
  maxBytes = 0;
  private file: Promise<FileHandle> | null = null;
  onDrop: (index: number) => void = () => {};
  /** Whether a piece is needed soon, so that it must not be replaced. */
  isWanted: (index: number) => boolean = () => false;

  constructor(
    private readonly path: string,
    /** Returns the new `maxBytes` of a store that holds `bytes`. */
    private readonly limit: (bytes: number) => Promise<number>,
  ) {}

  get bytes(): number {
    return this.held.size * this.chunkLength;
  }

  /** The disk's free space changes, so `put` updates the limit before each piece too. */
  async updateLimit(): Promise<void> {
    this.maxBytes = await this.limit(this.bytes);
  }

  put(index: number, bytes: Buffer, done: Done): void {
    this.write(bytes)
      .then((piece) => {
        this.held.set(index, piece);
        done(null);
      })
      .catch(done);
  }

  private async write(bytes: Buffer): Promise<HeldPiece> {
    this.file ??= this.create();
    const file = await this.file;
    await this.updateLimit();
    const slot = this.takeSlot();
    await file.write(bytes, 0, bytes.length, slot * this.chunkLength);
    return { slot, length: bytes.length };
  }

  private async create(): Promise<FileHandle> {
    await mkdir(dirname(this.path), { recursive: true, mode: 0o700 });
    return open(this.path, 'w+', 0o600);
  }

  get(index: number, part: { offset?: number; length?: number } | null, done: Done<Buffer>): void {
    this.read(index, part ?? {}).then((bytes) => done(null, bytes), done);
  }

  private async read(index: number, part: { offset?: number; length?: number }): Promise<Buffer> {
    const piece = this.held.get(index);
    if (!piece || !this.file) throw new Error('The piece is not there');
    this.held.delete(index);
    this.held.set(index, piece);
    const { offset = 0, length = piece.length - offset } = part;
    // Peers may request data beyond the end of the piece.
    if (offset + length > piece.length) throw new Error('The piece is not that long');
    const file = await this.file;
    const { buffer } = await file.read(Buffer.alloc(length), 0, length, piece.slot * this.chunkLength + offset);
    // Another piece may have replaced this one during the read.
    if (this.held.get(index) !== piece) throw new Error('The piece is gone');
    return buffer;
  }

  private takeSlot(): number {
    if ((this.slots + 1) * this.chunkLength > this.maxBytes) {
      for (const [index, { slot }] of this.held) {
        if (this.isWanted(index)) continue;
        this.held.delete(index);
        this.onDrop(index);
        return slot;
      }
    }
    return this.slots++;
  }

  /** Keeps the pieces, in case the film is reopened. */
  close(done: Done): void {
    queueMicrotask(() => done(null));
  }

  destroy(done: Done): void {
    this.clear().then(() => done(null), done);
  }

  async clear(): Promise<void> {
    const file = await this.file?.catch(() => null);
    this.file = null;
    this.held.clear();
    this.slots = 0;
    await file?.close();
    await rm(this.path, { force: true });
  }
}
