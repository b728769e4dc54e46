export type CueRegion = 'bottom' | 'top';

export interface SubtitleCue {
  /** In seconds. A cue that ends before its start never shows. */
  start: number;
  end: number;
  /** Text without markup. Its lines are separated by "\n". */
  text: string;
  region: CueRegion;
}

/** The text on screen at one moment. */
export interface CueText {
  bottom: string | null;
  top: string | null;
}

export const NO_CUE_TEXT: CueText = { bottom: null, top: null };

export const sameCueText = (a: CueText, b: CueText): boolean => a.bottom === b.bottom && a.top === b.top;

export function joinCues(cues: readonly Pick<SubtitleCue, 'text' | 'region'>[]): CueText {
  // ASS files draw outlines and glows as further events with the same text.
  const block = (region: CueRegion) =>
    [...new Set(cues.flatMap((cue) => (cue.region === region ? cue.text : [])))].join('\n');
  return { bottom: block('bottom') || null, top: block('top') || null };
}

/** A cue still shows at the exact time of its end. */
export const cueTextAt = (cues: readonly SubtitleCue[], time: number): CueText =>
  joinCues(cues.filter(({ start, end }) => start <= time && time <= end));

export function nextCueChange(cues: readonly SubtitleCue[], time: number): number | null {
  let next = Number.POSITIVE_INFINITY;
  for (const { start, end } of cues) {
    if (start > time) next = Math.min(next, start);
    if (end + 0.001 > time) next = Math.min(next, end + 0.001);
  }
  return Number.isFinite(next) ? next : null;
}

/** A positive offset shows the subtitles later. */
export const cueLookupTime = (time: number, offset: number): number => time - (Number.isFinite(offset) ? offset : 0);
