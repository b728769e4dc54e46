const BASE32 = 'abcdefghijklmnopqrstuvwxyz234567';

/** 32 characters of base 32 as the 40 hexadecimal digits that everybody else uses. */
function base32ToHex(text: string): string {
  let bits = 0n;
  for (const character of text.toLowerCase()) bits = (bits << 5n) | BigInt(BASE32.indexOf(character));
  return bits.toString(16).padStart(40, '0');
}

/** A torrent's info hash as 40 hexadecimal digits in lower case; null for anything that is none. */
export function normalizeInfoHash(text: string | null | undefined): string | null {
  const hash = (text ?? '').trim();
  if (/^[\da-f]{40}$/i.test(hash)) return hash.toLowerCase();
  return /^[a-z2-7]{32}$/i.test(hash) ? base32ToHex(hash) : null;
}

const PLACES = [
  /btih:([a-z\d]{32,40})/i,
  /[?&](?:infoHash|info_hash|hash|btih)=([a-z\d]{32,40})/i,
  /\b([\da-f]{40})\b/i,
];

export function percentDecoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/** The info hash that a magnet link, an address or another text names. */
export function extractInfoHash(text: string | null | undefined): string | undefined {
  if (!text) return undefined;
  for (const candidate of [text, percentDecoded(text)]) {
    for (const place of candidate === undefined ? [] : PLACES) {
      const found = place.exec(candidate ?? '')?.[1];
      if (found) return normalizeInfoHash(found) ?? found.toLowerCase();
    }
  }
  return undefined;
}
