import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { sha256Hex } from '#/core/values/sha256';
import type { Work } from '../slicedWork';
import type { StoredEntries } from '../storedEntries';

const KEY_DIGITS = 16;
const CHARACTERS_PER_TURN = 16_384;

/** Leaves out the query, which may contain changing tokens. */
export const subtitleTimingFileKey = (streamUrl: string): string =>
  sha256Hex(streamUrl.split(/[#?]/, 1)[0]!).slice(0, KEY_DIGITS);

export function* subtitleTimingSubKey(text: string): Work<string> {
  const digest = sha256.create();
  for (let at = 0; at < text.length; ) {
    yield;
    let end = at + CHARACTERS_PER_TURN;
    // Keeps surrogate pairs together.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end += 1;
    digest.update(utf8ToBytes(text.slice(at, end)));
    at = end;
  }
  return bytesToHex(digest.digest()).slice(0, KEY_DIGITS);
}

export interface SubtitleCorrection {
  ms: number;
  /** Whether the correction was made without automatic alignment. Undefined in data of older versions. */
  byHand: boolean | undefined;
}

/** The user's timing corrections on this device, by video file and by the subtitle's text or URL. */
export const createSubtitleTimingMemory = (entries: StoredEntries) => ({
  /** The latest correction under one of `subtitleKeys`. */
  correction(fileKey: string, ...subtitleKeys: string[]): SubtitleCorrection {
    const { man, hand } = entries.read(...subtitleKeys.map((key) => `${fileKey}|${key}`));
    return { ms: typeof man === 'number' ? man : 0, byHand: typeof hand === 'boolean' ? hand : undefined };
  },
  putCorrection(fileKey: string, subtitleKey: string, { ms, byHand }: SubtitleCorrection): void {
    entries.write(`${fileKey}|${subtitleKey}`, { man: ms, hand: byHand });
  },
});

export type SubtitleTimingMemory = ReturnType<typeof createSubtitleTimingMemory>;
