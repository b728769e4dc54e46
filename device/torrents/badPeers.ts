import { crc32 } from 'node:zlib';
import type { Torrent, Wire } from 'webtorrent';

const UPDATE_MS = 500;

interface Part {
  peerId: string;
  offset: number;
  length: number;
  checksum: number;
}

interface PendingPiece {
  parts: Part[];
  /** Parts of failed attempts, after which the piece was damaged. */
  earlierParts: Part[];
  failures: number;
  /** When the piece was first requested, or the peers in `asked` were last chosen. */
  startedAt: number;
  /** IDs of the peers that are asked for the piece. Null: all. */
  asked: Set<string> | null;
  timer?: NodeJS.Timeout;
}

const sendersOf = (parts: readonly Part[]): string[] => [...new Set(parts.map(({ peerId }) => peerId))];

/**
 * Avoids peers that send damaged data. The engine only notices that a whole piece is damaged, to which many peers may
 * have sent parts. So fewer of them are asked for it again. Once it is good, a comparison with the earlier parts shows
 * who is at fault. Returns a function that tells whether a peer is.
 */
export function avoidBadPeers(torrent: Torrent): (wire: Wire) => boolean {
  const { _request: request, _markVerified: markVerified } = torrent;
  const pieces = new Map<number, PendingPiece>();
  /** The number of damaged pieces to which each peer has contributed, minus that of good ones. */
  const badScores = new Map<string, number>();
  const changeScore = (peerId: string, by: number) => badScores.set(peerId, (badScores.get(peerId) ?? 0) + by);
  const badPeers = new Set<string>();
  const isBad = ({ peerId }: Wire) => badPeers.has(peerId);
  const canSend = (wire: Wire, index: number) => !wire.peerChoking && wire.peerPieces.get(index);

  function blame(peerId: string): void {
    // A single failure can happen to good peers, too.
    if (badPeers.has(peerId) || (badScores.get(peerId) ?? 0) < 2) return;
    badPeers.add(peerId);
    // The other damaged pieces are probably its fault, too.
    for (const piece of pieces.values()) piece.asked = null;
  }

  /** Asks one half of the swarm for a damaged piece, then the other half, then a quarter, and so on. */
  function choosePeers(index: number, piece: PendingPiece, lastAsked: Set<string> | null): void {
    const wires = torrent.wires.filter((wire) => !isBad(wire) && canSend(wire, index));
    const others = wires.filter(({ peerId }) => lastAsked && !lastAsked.has(peerId));
    const share = 1 / 2 ** Math.ceil(piece.failures / 2);
    // Shares out the fast peers. Unlike their speed, `downloaded` doesn't fall while they aren't asked for anything.
    let left = share * wires.reduce((sum, { downloaded }) => sum + downloaded, 0);
    const fastest: Wire[] = [];
    for (const wire of wires.sort((one, other) => other.downloaded - one.downloaded)) {
      if (fastest.length > 0 && wire.downloaded > left) continue;
      left -= wire.downloaded;
      fastest.push(wire);
    }
    const chosen = piece.failures % 2 === 0 && others.length > 0 ? others : fastest;
    if (chosen.length === 0) return;
    piece.asked = new Set(chosen.map(({ peerId }) => peerId));
    // The chosen peers may leave, or become slow. Half of the swarm takes twice as long as the last attempt did.
    const timeoutMs = Math.min(3000 + 4 * (performance.now() - piece.startedAt), 30_000);
    piece.startedAt = performance.now();
    piece.timer = setTimeout(() => {
      piece.asked = null;
      if (!torrent.destroyed) torrent.critical(index, index);
    }, timeoutMs).unref();
  }

  torrent.on('wire', (wire: Wire) => {
    const { peerId, request } = wire;
    wire.request = (index, offset, length, done) => {
      const piece = pieces.get(index) ?? {
        parts: [],
        earlierParts: [],
        failures: 0,
        startedAt: performance.now(),
        asked: null,
      };
      pieces.set(index, piece);
      // Replaced when the attempt fails, after which the engine ignores what it still receives.
      const { parts } = piece;
      request.call(wire, index, offset, length, (error, data) => {
        if (data) parts.push({ peerId, offset, length, checksum: crc32(data) });
        done(error, data);
      });
    };
  });
  torrent._request = (wire, index, mayReplace) => {
    if (pieces.get(index)?.asked?.has(wire.peerId) === false) return false;
    if (isBad(wire) && torrent.wires.some((other) => !isBad(other) && canSend(other, index))) return false;
    return request.call(torrent, wire, index, mayReplace);
  };
  torrent.on('warning', ({ message }) => {
    const index = Number(/^Piece (\d+) failed/.exec(message)?.[1]);
    const piece = pieces.get(index);
    if (!piece) return;
    clearTimeout(piece.timer);
    piece.failures++;
    // The engine would take open requests for those of the next attempt, and wait for them.
    for (const wire of torrent.wires)
      for (const { piece: requested, offset, length } of [...wire.requests])
        if (requested === index) wire.cancel(index, offset, length);
    const { parts, asked } = piece;
    piece.parts = [];
    piece.asked = null;
    const senders = sendersOf(parts);
    for (const peerId of senders) changeScore(peerId, 1);
    if (senders.length === 1) blame(senders[0]!);
    // If the cause is known, all others may be asked.
    if (senders.some((peerId) => badPeers.has(peerId))) return;
    piece.earlierParts.push(...parts);
    choosePeers(index, piece, asked);
  });
  // The engine only sends requests when data arrives, and leaves a piece to the fastest peer that has it. If that one isn't
  // asked for the piece, nothing would arrive any more.
  const update = setInterval(() => {
    if ([...pieces.values()].some((piece) => piece.failures > 0)) torrent._update();
  }, UPDATE_MS).unref();
  torrent.once('close', () => clearInterval(update));
  torrent._markVerified = (index) => {
    markVerified.call(torrent, index);
    const piece = pieces.get(index);
    if (!piece) return;
    pieces.delete(index);
    clearTimeout(piece.timer);
    for (const peerId of sendersOf(piece.parts)) changeScore(peerId, -1);
    if (piece.failures === 0) return;
    torrent.store.get(index, null, (_error, data) => {
      for (const { peerId, offset, length, checksum } of piece.earlierParts)
        if (data && crc32(data.subarray(offset, offset + length)) !== checksum) blame(peerId);
    });
  };
  return isBad;
}
