import { createHash } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import type WebTorrent from 'webtorrent';
import type { MissingPiece, Torrent, TorrentFile, Wire } from 'webtorrent';
import { isDiskFull } from '../diskFull';
import { avoidBadPeers } from './badPeers';
import { fileOfEpisode } from './episodeFiles';
import type { PieceStore } from './pieceStore';
import type { TorrentRequest, TorrentStatus } from './wire';

/** The film can start once this much of its beginning is downloaded. */
const HEAD_BYTES = 512 * 1024;
const SLICE_BYTES = 512 * 1024;
/** Number of `Window`s that always stay open: one for the film's beginning, and one for its end. */
const PERMANENT_WINDOWS = 2;
/** The engine's time to parse the list of files grows with the square of their number, and blocks the companion. */
const MAX_FILES = 5000;
/** Many times the longest message of normal peers. The engine's time to read one grows with the square of its length. */
const MAX_MESSAGE_BYTES = 1024 ** 2;
const FILM = /\.(mkv|mp4|m4v|avi|mov|wmv|ts|m2ts|webm|mpe?g)$/i;

interface StreamOptions {
  client: WebTorrent;
  request: TorrentRequest;
  store: PieceStore;
  /** Torrent file, if known from an earlier stream. */
  metadata: Buffer | null;
  /** How long to wait for data before searching for more peers, or reporting that there are none. */
  timeoutMs: number;
  onReady: () => void;
}

/** A film in a torrent, played while it downloads. */
export class TorrentStream {
  readonly store: PieceStore;
  readonly request: TorrentRequest;
  file: TorrentFile | null = null;
  private readonly torrent: Torrent;
  private readonly timeoutMs: number;
  private readonly windows = new Set<Window>();
  private readonly pieceEvents = new EventEmitter();
  private readonly ending = new AbortController();
  private readonly openedAt = performance.now();
  private readonly peersSeen = new Set<unknown>();
  private lastActivityAt = this.openedAt;
  /** Number of readers that wait for a piece. */
  private waiting = 0;
  private trackerAnswers = 0;
  private msToReady: number | undefined;
  private hasFailed = false;
  /** Whether the stream failed because the disk is full. */
  lacksSpace = false;
  /** Prefetches the film's beginning until the first read. */
  private opening: Window | null = null;

  constructor({ client, request, store, metadata, timeoutMs, onReady }: StreamOptions) {
    this.store = store;
    this.request = request;
    this.timeoutMs = timeoutMs;
    this.pieceEvents.setMaxListeners(0);
    const torrent = client.add(metadata ?? `magnet:?xt=urn:btih:${request.info_hash}`, {
      announce: request.trackers,
      preloadedStore: store,
      storeCacheSlots: 0,
      // Without metadata, the engine reports no number. Trackers then refuse it, or take it for a seeder.
      getAnnounceOpts: () => (this.file ? {} : { left: HEAD_BYTES }),
    });
    this.torrent = torrent;
    torrent.on('peer', (peer) => this.peersSeen.add(peer?.id ?? peer));
    torrent.on('wire', dropIfMalformed);
    const isBad = avoidBadPeers(torrent);
    torrent.on('wire', (wire: Wire) => this.limitFiles(wire));
    torrent.on('trackerAnnounce', () => this.trackerAnswers++);
    // Only data counts, since peers that lack the metadata or the film's beginning also send messages each minute.
    torrent.on('wire', (wire: Wire) => {
      wire.on('download', () => isBad(wire) || this.noteActivity());
      wire.on('extended', (name, { length }) => {
        // Messages that request or refuse metadata are shorter.
        if (name === 'ut_metadata' && length > 100) this.noteActivity();
      });
    });
    torrent.on('metadata', () => this.choose());
    torrent.on('ready', () => this.begin(onReady));
    torrent.on('error', (error) => {
      this.lacksSpace = isDiskFull(error);
      this.fail(error.message);
    });
    const search = setInterval(() => this.searchWhenStuck(), this.timeoutMs / 2);
    this.ended.addEventListener('abort', () => clearInterval(search), { once: true });
  }

  /** Aborted when the stream fails or is closed. */
  get ended(): AbortSignal {
    return this.ending.signal;
  }

  /** Whether a request asks for the film of this stream. */
  plays({ info_hash, file_idx, file_name, video_id }: TorrentRequest): boolean {
    const { request, ended } = this;
    const isSameFile =
      request.file_idx === file_idx && request.file_name === file_name && request.video_id === video_id;
    return !ended.aborted && request.info_hash === info_hash && isSameFile;
  }

  /**
   * Null until a peer has sent the metadata. Until then, the engine only has an empty placeholder, from which the
   * torrent couldn't be reopened.
   */
  get metadata(): Buffer | null {
    return this.file ? (this.torrent.torrentFile ?? null) : null;
  }

  private noteActivity(): void {
    this.lastActivityAt = performance.now();
  }

  private fail(why: string): void {
    console.warn('A torrent failed:', why);
    this.hasFailed = true;
    this.ending.abort();
  }

  /** Fails if the torrent lists too many files. The engine's `setMetadata` would parse the list. */
  private limitFiles({ ut_metadata }: Wire): void {
    const accept = ut_metadata.setMetadata;
    ut_metadata.setMetadata = (metadata) => {
      // The parser requires a length for each file.
      const files = metadata.toString('latin1').split(':lengthi').length - 1;
      if (files <= MAX_FILES) return accept.call(ut_metadata, metadata);
      // After false, the engine requests the metadata again, since a peer may have sent that of another torrent.
      const isGenuine = createHash('sha1').update(metadata).digest('hex') === this.request.info_hash;
      if (isGenuine) this.fail('It lists too many files');
      return isGenuine;
    };
  }

  private choose(): void {
    this.noteActivity();
    const { torrent, store } = this;
    const { file_idx, file_name, video_id } = this.request;
    const { files, pieces } = torrent;
    store.chunkLength = torrent.pieceLength;
    const largest = (among: TorrentFile[]) => [...among].sort((one, other) => other.length - one.length)[0];
    const films = files.filter(({ name }) => FILM.test(name));
    const file =
      files[file_idx ?? -1] ??
      files.find(({ name }) => name === file_name) ??
      fileOfEpisode(films, video_id) ??
      largest(films) ??
      largest(files);
    // The engine doesn't check metadata from peers.
    const addsUp =
      files.every(({ length }) => length >= 0) && pieces.length === Math.ceil(torrent.length / torrent.pieceLength);
    if (!addsUp || !file?.length) {
      this.fail('There is nothing to play in it');
      return;
    }
    this.file = file;
    // The engine selects the whole torrent by default. Only what the film's readers need is downloaded instead.
    torrent.deselect(0, pieces.length - 1, 0);
    const Missing = pieces[0]?.constructor as new (length: number) => MissingPiece;
    store.isWanted = (index) => [...this.windows].some((window) => window.holds(index));
    store.onDrop = (index) => {
      if (torrent.destroyed) return;
      // The engine can't remove pieces, so this one is marked as never downloaded.
      torrent.pieces[index] = new Missing(this.lengthOf(index));
      torrent._reservations[index] = [];
      torrent.bitfield.set(index, false);
      for (const { lt_donthave } of torrent.wires) lt_donthave?.donthave(index);
    };
  }

  private lengthOf(index: number): number {
    return index === this.torrent.pieces.length - 1 ? this.torrent.lastPieceLength : this.torrent.pieceLength;
  }

  private begin(onReady: () => void): void {
    const { torrent, file } = this;
    if (!file) return;
    // Prevents the engine from treating the torrent as done once all selected pieces are there: it would report that to
    // trackers and accept no more peers.
    if (torrent.discovery) torrent.discovery.complete = () => {};
    Object.defineProperty(torrent, 'done', { get: () => false, set: () => {} });
    const first = this.pieceAt(file.offset);
    const last = this.pieceAt(file.offset + Math.min(file.length, HEAD_BYTES) - 1);
    const final = this.pieceAt(file.offset + file.length - 1);
    // Keeps the film's beginning, which players reread at every seek, and its end, where many files have their index.
    this.openWindow(last).moveTo(first, last - first);
    this.openWindow(final).moveTo(final, 0);
    this.opening = this.openWindow(final);
    this.opening.moveTo(first, this.piecesAhead());
    this.waitForPieces(first, last, this.ending.signal).then(
      () => {
        this.msToReady = Math.round(performance.now() - this.openedAt);
        onReady();
      },
      () => {},
    );
  }

  private pieceAt(byte: number): number {
    return Math.floor(byte / this.torrent.pieceLength);
  }

  private openWindow(last: number): Window {
    const window = new Window(this.torrent, last, () => this.pieceEvents.emit('piece'));
    this.windows.add(window);
    return window;
  }

  private closeWindow(window: Window): void {
    window.close();
    this.windows.delete(window);
  }

  /** Number of pieces to prefetch. They use half of the store, and the rest is for seeking back. */
  private piecesAhead(): number {
    const readers = this.windows.size - PERMANENT_WINDOWS;
    const bytes = this.store.maxBytes / 2 / Math.max(1, readers);
    return Math.max(2, Math.floor(bytes / this.torrent.pieceLength));
  }

  /**
   * Searches for peers again while the metadata is missing or a reader waits. The engine itself retries a lost peer for
   * only 20 seconds, and asks trackers for others every half hour.
   */
  private searchWhenStuck(): void {
    const { torrent, file, waiting, lastActivityAt, timeoutMs } = this;
    if ((file && waiting === 0) || performance.now() - lastActivityAt < timeoutMs || torrent.destroyed) return;
    torrent.discovery?.tracker?.update();
    if (torrent.discovery?.dht) torrent.discovery._dhtAnnounce();
  }

  private async waitForPieces(first: number, last: number, signal: AbortSignal): Promise<void> {
    for (let piece = first; piece <= last; piece++) {
      while (!this.torrent.bitfield.get(piece)) {
        this.torrent.critical(piece, piece);
        this.waiting++;
        await once(this.pieceEvents, 'piece', { signal }).finally(() => this.waiting--);
      }
    }
  }

  /** Yields the film's bytes from `start` to `end`, and prefetches the pieces that follow. */
  async *read(start: number, end: number, leaving: AbortSignal): AsyncGenerator<Buffer> {
    const { file, torrent } = this;
    if (!file) return;
    const signal = AbortSignal.any([leaving, this.ending.signal]);
    const stop = file.offset + end + 1;
    const window = this.openWindow(this.pieceAt(stop - 1));
    if (this.opening) this.closeWindow(this.opening);
    this.opening = null;
    try {
      for (let at = file.offset + start; at < stop; ) {
        const piece = this.pieceAt(at);
        window.moveTo(piece, this.piecesAhead());
        await this.waitForPieces(piece, piece, signal);
        const offset = at % torrent.pieceLength;
        const length = Math.min(SLICE_BYTES, this.lengthOf(piece) - offset, stop - at);
        yield await new Promise<Buffer>((resolve, reject) => {
          torrent.store.get(piece, { offset, length }, (error, bytes) => (bytes ? resolve(bytes) : reject(error)));
        });
        at += length;
      }
    } finally {
      this.closeWindow(window);
    }
  }

  status(url: string): TorrentStatus {
    const { torrent, request, peersSeen, msToReady } = this;
    const isReady = msToReady !== undefined;
    const timeout = peersSeen.size === 0 ? this.timeoutMs : 2.5 * this.timeoutMs;
    const isAlone = !isReady && performance.now() - this.lastActivityAt > timeout;
    return {
      phase: this.hasFailed ? 'failed' : isReady ? 'ready' : this.file ? 'buffering' : 'searching',
      verdict: this.lacksSpace ? 'no_space' : isAlone ? 'no_sharers' : undefined,
      url: isReady ? url : undefined,
      ms_to_ready: msToReady,
      peers_live: torrent.destroyed ? 0 : torrent.numPeers,
      down_bps: torrent.destroyed ? 0 : Math.round(torrent.downloadSpeed),
      peers_seen: peersSeen.size,
      trackers_answered: Math.min(this.trackerAnswers, request.trackers.length),
      trackers_total: request.trackers.length,
    };
  }

  async end(): Promise<void> {
    this.ending.abort();
    if (!this.torrent.destroyed) await new Promise<void>((resolve) => this.torrent.destroy(resolve));
  }
}

/** Disconnects a peer that sends too long a message, or a malformed one, on which the engine throws an uncaught error. */
function dropIfMalformed(wire: Wire): void {
  const { _onMessageLength: readLength, _onMessage: read } = wire;
  wire._onMessageLength = (length) => {
    if (length.readUInt32BE() > MAX_MESSAGE_BYTES) wire.destroy();
    else readLength.call(wire, length);
  };
  wire._onMessage = (message) => {
    try {
      read.call(wire, message);
    } catch {
      wire.destroy();
    }
  };
}

/** The pieces that one reader needs next. They are downloaded first, and kept until the reader has passed them. */
class Window {
  private from = 0;
  private to = -1;
  private at = 0;

  constructor(
    private readonly torrent: Torrent,
    private readonly last: number,
    private readonly notify: () => void,
  ) {}

  holds(index: number): boolean {
    return index >= this.at && index <= this.to;
  }

  moveTo(piece: number, ahead: number): void {
    const isInside = piece >= this.from && piece <= this.to;
    this.at = piece;
    const isLongEnough = this.to >= Math.min(this.last, piece + ahead / 2);
    // Moves in large steps, so that the requests to peers don't change with every piece. The window only shrinks if
    // `ahead` has fallen a lot, because the disk is filling up.
    if (isInside && isLongEnough && this.to <= piece + 2 * ahead) return;
    this.close();
    this.from = piece;
    this.to = Math.min(this.last, piece + ahead);
    this.torrent.select(this.from, this.to, 1, this.notify);
  }

  close(): void {
    if (this.to >= this.from && !this.torrent.destroyed) this.torrent.deselect(this.from, this.to, 1);
    this.to = -1;
  }
}
