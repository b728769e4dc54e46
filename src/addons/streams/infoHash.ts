const BASE32 = 'abcdefghijklmnopqrstuvwxyz234567';

/** Converts 32 base32 characters to 40 hexadecimal digits. */
function base32ToHex(text: string): string {
  let bits = 0n;
  for (const character of text.toLowerCase()) bits = (bits << 5n) | BigInt(BASE32.indexOf(character));
  return bits.toString(16).padStart(40, '0');
}

/** Returns a torrent's info hash as 40 lower-case hexadecimal digits, or null if it is invalid. */
export function normalizeInfoHash(text: string | null | undefined): string | null {
  const hash = (text ?? '').trim();
  if (/^[\da-f]{40}$/i.test(hash)) return hash.toLowerCase();
  return /^[a-z2-7]{32}$/i.test(hash) ? base32ToHex(hash) : null;
}

const HASH_PATTERNS = [
  /btih:([a-z\d]{32,40})/i,
  /[?&](?:infoHash|info_hash|hash|btih)=([a-z\d]{32,40})/i,
  /\b([\da-f]{40})\b/i,
];

export function percentDecode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/** Finds the info hash in a magnet link, a URL or any other text. */
export function extractInfoHash(text: string | null | undefined): string | undefined {
  if (!text) return undefined;
  for (const candidate of [text, percentDecode(text)]) {
    for (const pattern of candidate === undefined ? [] : HASH_PATTERNS) {
      const found = pattern.exec(candidate ?? '')?.[1];
      if (found) return normalizeInfoHash(found) ?? found.toLowerCase();
    }
  }
  return undefined;
}
