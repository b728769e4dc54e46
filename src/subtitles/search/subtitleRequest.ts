import { addonUrl, encodePathSegment } from '#/addons/protocol/addonUrl';
import { videoFileName } from '#/addons/streams/sourceIdentity';
import { isPositive } from '#/core/values/numbers';
import { asRecord } from '#/core/values/records';
import type { StreamFileHints } from '#/ui/navigation/streamFileHints';

/** Lets add-ons find subtitles that were made for this exact file. */
export interface SubtitleExtras {
  videoHash?: string;
  videoSize?: string;
  filename?: string;
}

export const HASH_BLOCK_BYTES = 65_536;

/** Reads the file's details from a stream's `behaviorHints`. Undefined if there are none. */
export function streamFileHints(behaviorHints: unknown): StreamFileHints | undefined {
  const { filename, videoSize, videoHash } = asRecord(behaviorHints);
  const hints: StreamFileHints = {};
  if (typeof filename === 'string' && filename.trim()) hints.filename = filename.trim();
  if (isPositive(videoSize)) hints.videoSize = Math.round(videoSize);
  if (typeof videoHash === 'string' && /^[\da-f]{16}$/i.test(videoHash)) hints.videoHash = videoHash.toLowerCase();
  return Object.keys(hints).length > 0 ? hints : undefined;
}

/** The stream's own hints take precedence over values read from the file. */
export function subtitleExtras(file: {
  url: string;
  hints: StreamFileHints | null | undefined;
  knownSize: number | null;
  computedHash: string | null;
}): SubtitleExtras {
  const videoHash = file.hints?.videoHash || file.computedHash;
  const size = [file.hints?.videoSize, file.knownSize].find(isPositive);
  const filename = file.hints?.filename || videoFileName(file.url);
  return {
    ...(videoHash && { videoHash }),
    ...(size && { videoSize: String(Math.round(size)) }),
    ...(filename && { filename }),
  };
}

const escaped = (byte: number) => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`;

/** Escapes everything except letters, digits, "-", "_" and ".". */
function encodeExtraComponent(text: string): string {
  return text.replace(/[^\w.-]/gu, (character) => {
    const point = character.codePointAt(0)!;
    if (point < 0x80) return escaped(point);
    if (point < 0xd800 || point > 0xdfff) return encodeURIComponent(character);
    return [0xed, 0x80 | ((point >> 6) & 0x3f), 0x80 | (point & 0x3f)].map(escaped).join('');
  });
}

/** Throws if the type or id would lead to another path on the add-on's host. */
export function subtitlesRequestUrl(baseUrl: string, type: string, id: string, extras: SubtitleExtras = {}): string {
  const named = (['videoHash', 'videoSize', 'filename'] as const)
    .flatMap((name) => (extras[name] ? `${name}=${encodeExtraComponent(extras[name])}` : []))
    .join('&');
  const plainId = encodePathSegment(id);
  const last = named ? `${encodeExtraComponent(id)}/${named}` : plainId;
  return addonUrl(baseUrl, `subtitles/${encodePathSegment(type)}/${last}.json`);
}

/**
 * The hash by which OpenSubtitles identifies a video: the sum of its size and of all 64-bit words in its first and last
 * 64 KiB.
 */
export function openSubtitlesHash(head: Uint8Array, tail: Uint8Array, size: number): string {
  let sum = BigInt(size);
  for (const block of [head, tail]) {
    const words = new DataView(block.buffer, block.byteOffset, Math.min(block.length, HASH_BLOCK_BYTES));
    for (let at = 0; at + 8 <= words.byteLength; at += 8) sum += words.getBigUint64(at, true);
  }
  return BigInt.asUintN(64, sum).toString(16).padStart(16, '0');
}
