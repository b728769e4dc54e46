/** The decoder of all messages to the engine. */
declare module 'bencode' {
  const bencode: { decode: { data: Buffer; position: number; next(): unknown; buffer(): unknown } };
  export default bencode;
}

declare module 'webtorrent' {
  import type { EventEmitter } from 'node:events';

  export interface TorrentFile {
    name: string;
    /** Begins with the torrent's name, unless this is its only file. */
    path: string;
    length: number;
    /** Byte offset in the torrent, whose files are concatenated. */
    offset: number;
  }

  export interface ChunkStore {
    chunkLength: number;
    put(index: number, bytes: Buffer, done: (error: Error | null) => void): void;
    get(
      index: number,
      part: { offset?: number; length?: number } | null,
      done: (error: Error | null, bytes?: Buffer) => void,
    ): void;
    close(done: (error: Error | null) => void): void;
    destroy(done: (error: Error | null) => void): void;
  }

  /** A piece that isn't downloaded yet. */
  export interface MissingPiece {
    length: number;
  }

  /** The connection to one peer. */
  export interface Wire extends EventEmitter {
    peerId: string;
    peerChoking: boolean;
    peerPieces: { get(index: number): boolean };
    /** Number of bytes that the peer has sent. */
    downloaded: number;
    request(
      piece: number,
      offset: number,
      length: number,
      done: (error: Error | null, data: Buffer | null) => void,
    ): void;
    /** Open requests. */
    requests: { piece: number; offset: number; length: number }[];
    cancel(piece: number, offset: number, length: number): void;
    lt_donthave?: { donthave(index: number): void };
    /** `setMetadata` gets what the peer has sent. Returns false if it isn't the torrent's. */
    ut_metadata: { setMetadata(metadata: Buffer): boolean };
    _onMessageLength(length: Buffer): void;
    _onMessage(message: Buffer): void;
    keepAlive(): void;
    destroy(): void;
  }

  /** Emits "metadata", "ready", "peer", "wire", "download", "warning", "close" and "error". */
  export interface Torrent extends EventEmitter {
    infoHash: string;
    files: TorrentFile[];
    torrentFile: Buffer;
    length: number;
    pieceLength: number;
    lastPieceLength: number;
    /** Null for each downloaded piece. */
    pieces: (MissingPiece | null)[];
    bitfield: { get(index: number): boolean; set(index: number, value: boolean): void };
    store: ChunkStore;
    wires: Wire[];
    numPeers: number;
    downloadSpeed: number;
    discovery: {
      complete(): void;
      tracker: (EventEmitter & { update(): void }) | null;
      dht: EventEmitter | null;
      _dhtAnnounce(): void;
    } | null;
    destroyed: boolean;
    _reservations: (unknown[] | null)[];
    /** Sends further requests to all peers that can take some. */
    _update(): void;
    /** Requests the next part of a piece from a peer. Returns whether it did. */
    _request(wire: Wire, index: number, mayReplace: boolean): boolean;
    /** Called when a piece is downloaded and its checksum is right. */
    _markVerified(index: number): void;
    select(from: number, to: number, priority: number, notify: () => void): void;
    deselect(from: number, to: number, priority: number): void;
    critical(from: number, to: number): void;
    destroy(done?: () => void): void;
  }

  export interface TorrentOptions {
    announce?: string[];
    /** May already contain pieces, which are verified first. */
    preloadedStore?: ChunkStore;
    storeCacheSlots?: number;
    /** Overrides what trackers are told. */
    getAnnounceOpts?: () => { left?: number };
  }

  export default class WebTorrent extends EventEmitter {
    constructor(options: {
      maxConns?: number;
      dht?: boolean;
      lsd?: boolean;
      utp?: boolean;
      uploadLimit?: number;
      torrentPort?: { host: string; port: number };
    });
    destroyed: boolean;
    maxConns: number;
    torrentPort: number;
    torrents: Torrent[];
    add(torrent: string | Buffer, options: TorrentOptions): Torrent;
    /** Only paths are allowed here: the engine would write a buffer to /tmp/webtorrent and never delete it. */
    seed(
      path: string,
      options: { announce?: string[]; pieceLength?: number },
      ready: (torrent: Torrent) => void,
    ): Torrent;
    destroy(done?: () => void): void;
  }
}
