import bencode from 'bencode';
import WebTorrent from 'webtorrent';

/** Several times what the largest torrent needs that `TorrentStream` accepts. */
const MAX_ELEMENTS = 200_000;
const { decode } = bencode;
const decodeElement = decode.next;
let elements = 0;

/**
 * Limits the elements of a message to the engine. Peers, trackers and anyone who knows the engine's port can send one.
 * Millions of elements would stop the companion for many seconds, and a text of negative length forever: the decoder
 * then goes back and reads it again, which gives more elements than the message has bytes.
 */
decode.next = () => {
  elements = decode.position === 0 ? 1 : elements + 1;
  if (elements > Math.min(decode.bytes, MAX_ELEMENTS)) throw new Error('A message has too many elements');
  return decodeElement();
};

export default WebTorrent;
