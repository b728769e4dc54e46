import type { Work } from '../slicedWork';
import { classifyAssEvent } from './assPlacement';
import { decodeAssEscapes, splitLazily, trimLines, withoutBlocks } from './markup';
import type { CueRegion, SubtitleCue } from './subtitleCues';

const BLOCKS_PER_TURN = 32;
const ENTITIES: Readonly<Record<string, string>> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&nbsp;': '\u00A0',
  '&quot;': '"',
  '&#39;': "'",
  '&lrm;': '\u200E',
  '&rlm;': '\u200F',
};

const BREAK = String.raw`(?:\r\n|\r(?!\n)|\n)`;
const NEXT_CUE = String.raw`(?:\d+[ \t]*${BREAK})?[\d:.,]+[ \t]*-->`;
/** A block ends at an empty line, or else at the next cue, whose timing would otherwise be shown as text. */
const BLOCK_END = new RegExp(String.raw`${BREAK}(?:[\r\n]+|(?:[ \t]+${BREAK})?(?=${NEXT_CUE}))`, 'g');

/** NaN if the text contains no time. */
function timestamp(piece: string): number {
  const [, hours = 0, minutes, seconds, fraction = ''] =
    /(?:(?<!\d)(\d+):)?(\d\d?):(\d\d?)[.,](\d{1,3})/.exec(piece) ?? [];
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) + Number(fraction.padEnd(3, '0')) / 1000;
}

function plainCue(marked: string) {
  const text = withoutBlocks(withoutBlocks(marked, '{\\', '}'), '<', '>', '<b>'.length);
  const placement = classifyAssEvent(marked, undefined, null);
  return {
    text: trimLines(
      decodeAssEscapes(text).replace(/&(?:amp|lt|gt|nbsp|quot|#39|lrm|rlm);/g, (entity) => ENTITIES[entity]!),
    ),
    // Unlike in ASS, text in the middle is usually dialogue, such as vertical Japanese.
    placement: placement === 'middle' ? 'bottom' : placement,
  };
}

/** Line numbers count from the top, negative ones from the bottom. */
function regionOfSettings(settings: string): CueRegion | undefined {
  const [, value, percent] = /(?:^| )line:(-?[\d.]+)(%?)/.exec(settings) ?? [];
  if (value === undefined) return undefined;
  return (percent ? Number(value) < 50 : Number(value) >= 0) ? 'top' : 'bottom';
}

function readBlock(block: string, format: 'srt' | 'vtt'): SubtitleCue | undefined {
  const lines = block.trim().split(/\r\n?|\n/);
  const timingAt = lines.findIndex((line) => line.includes('-->'));
  const [from = '', rest = ''] = lines[timingAt]?.split('-->') ?? [];
  const [to = '', ...settings] = format === 'vtt' ? rest.trim().split(/\s+/) : [rest];
  const [start, end] = [timestamp(from), timestamp(to)];
  if (!Number.isFinite(start + end)) return undefined;
  const { text, placement } = plainCue(lines.slice(timingAt + 1).join('\n'));
  const region = regionOfSettings(settings.join(' ')) ?? placement;
  return text && region !== 'hidden' ? { start, end, text, region } : undefined;
}

/** The formats only differ in what may follow a cue's end time. The cues keep the file's order. */
export function* parseSrtOrVttCues(text: string, format: 'srt' | 'vtt'): Work<SubtitleCue[]> {
  const cues: SubtitleCue[] = [];
  let read = 0;
  for (const block of splitLazily(text, BLOCK_END)) {
    if (read++ % BLOCKS_PER_TURN === 0) yield;
    const cue = readBlock(block, format);
    if (cue) cues.push(cue);
  }
  return cues;
}
