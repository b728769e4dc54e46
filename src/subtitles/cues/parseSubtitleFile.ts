import type { Work } from '../slicedWork';
import { parseAssCues } from './parseAss';
import { parseSrtOrVttCues } from './parseSrtVtt';
import type { SubtitleCue } from './subtitleCues';

const SNIFFED_CHARACTERS = 2000;

/** Detects the format from the text, since file names may be wrong. Skips invalid parts, and never throws. */
export function parseSubtitleFile(whole: string): Work<SubtitleCue[]> {
  // Files converted twice from Unix to Windows have an extra "\r" in each line.
  const text = whole.replace(/^\uFEFF/, '').replaceAll('\r\r\n', '\n');
  const head = text.slice(0, SNIFFED_CHARACTERS);
  // Comments may precede the first section.
  if (/^\s*\[(?:script info|events)\]/im.test(head)) return parseAssCues(text);
  return parseSrtOrVttCues(text, /^\s*WEBVTT/.test(head) ? 'vtt' : 'srt');
}
