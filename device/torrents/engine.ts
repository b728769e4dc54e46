import bencode from 'bencode';
import WebTorrent from 'webtorrent';

/** Several times what the largest torrent needs that `TorrentStream` accepts. */
const MAX_ELEMENTS = 200_000;
const MINUS = '-'.charCodeAt(0);
const { decode } = bencode;
const { next: decodeElement, buffer: decodeText } = decode;
let elements = 0;

/**
 * Limits how many elements a message to the engine may have. Peers, trackers and anyone who knows the engine's port can
 * send one, and millions of elements would stop the companion for many seconds.
 */
decode.next = () => {
  elements = decode.position === 0 ? 1 : elements + 1;
  if (elements > MAX_ELEMENTS) throw new Error('A message has too many elements');
  return decodeElement();
};

/** Rejects a text of negative length, since the decoder would go back by that length and read the same bytes again. */
decode.buffer = () => {
  if (decode.data[decode.position] === MINUS) throw new Error('A text has a negative length');
  return decodeText();
};

export default WebTorrent;
