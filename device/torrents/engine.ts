import bencode from 'bencode';
import WebTorrent from 'webtorrent';

const { decode } = bencode;
const decodeText = decode.buffer;

/**
 * Throws on a negative length, from which the engine's decoder goes back and reads the same text forever. Peers,
 * trackers and anyone who knows the engine's port can send one.
 */
decode.buffer = () => {
  const start = decode.position;
  const text = decodeText();
  if (decode.position <= start) throw new Error('A length is negative');
  return text;
};

export default WebTorrent;
