import type { Torrent, Wire } from 'webtorrent';

/** How long one peer may take for a damaged piece before others help. Multiplied by the number of failures. */
const TURN_MS = 5000;

/**
 * Stops requests to peers that send damaged data. Several peers may have sent parts of a damaged piece, so it is then
 * requested from one of them at a time. If it is damaged again, that peer is at fault.
 */
export function avoidBadPeers(torrent: Torrent): void {
  const { _request: request } = torrent;
  const senders = new Map<number, Wire[]>();
  const turns = new Map<number, { wire: Wire; count: number; isOver: boolean }>();
  /** IDs, since the engine reconnects to lost peers. */
  const badPeers = new Set<string>();
  const canSend = ({ destroyed, peerChoking, peerId }: Wire) => !destroyed && !peerChoking && !badPeers.has(peerId);

  torrent._request = (wire, index, mayReplace) => {
    const turn = turns.get(index);
    const isTurnOfOther = turn && !turn.isOver && turn.wire !== wire && canSend(turn.wire);
    if (isTurnOfOther || badPeers.has(wire.peerId) || !request.call(torrent, wire, index, mayReplace)) return false;
    senders.set(index, torrent.pieces[index]!.sources);
    return true;
  };
  torrent.on('warning', ({ message }) => {
    const index = Number(/^Piece (\d+) failed/.exec(message)?.[1]);
    const wires = senders.get(index);
    if (!wires) return;
    const [wire] = wires;
    const count = (turns.get(index)?.count ?? 0) + 1;
    // A good peer may fail once, too. The only one with the piece is kept in any case.
    const hasOthers = torrent.wires.some((other) => other !== wire && canSend(other) && other.peerPieces.get(index));
    if (wire && wires.length === 1 && count > 1 && hasOthers) badPeers.add(wire.peerId);
    const turn = { wire: wires[(index + count) % wires.length]!, count, isOver: wires.length < 2 };
    turns.set(index, turn);
    setTimeout(() => {
      turn.isOver = true;
      if (!torrent.destroyed) torrent.critical(index, index);
    }, TURN_MS * count).unref();
  });
}
