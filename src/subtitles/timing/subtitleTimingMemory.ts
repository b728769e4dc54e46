import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { sha256Hex } from '#/core/values/sha256';
import type { Work } from '../slicedWork';
import type { StoredEntries } from '../storedEntries';

const KEY_DIGITS = 16;
const CHARACTERS_PER_TURN = 16_384;

/** Without the query, where a host's ever-changing tokens stand. */
export const subtitleTimingFileKey = (streamUrl: string): string =>
  sha256Hex(streamUrl.split(/[#?]/, 1)[0]!).slice(0, KEY_DIGITS);

export function* subtitleTimingSubKey(text: string): Work<string> {
  const digest = sha256.create();
  for (let at = 0; at < text.length; ) {
    yield;
    let end = at + CHARACTERS_PER_TURN;
    // The two halves of one character stay together.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end += 1;
    digest.update(utf8ToBytes(text.slice(at, end)));
    at = end;
  }
  return bytesToHex(digest.digest()).slice(0, KEY_DIGITS);
}

export interface SubtitleCorrection {
  ms: number;
  /** It was made on the subtitle as it came, in the place of an automatic alignment. Older versions did not keep that. */
  byHand: boolean | undefined;
}

/** The viewer's corrections on this device, by video file and subtitle text. */
export const createSubtitleTimingMemory = (entries: StoredEntries) => ({
  correction(fileKey: string, textKey: string): SubtitleCorrection {
    const { man, hand } = entries.read(`${fileKey}|${textKey}`);
    return { ms: typeof man === 'number' ? man : 0, byHand: typeof hand === 'boolean' ? hand : undefined };
  },
  putCorrection(fileKey: string, textKey: string, { ms, byHand }: SubtitleCorrection): void {
    entries.write(`${fileKey}|${textKey}`, { man: ms, hand: byHand });
  },
});

export type SubtitleTimingMemory = ReturnType<typeof createSubtitleTimingMemory>;
