import { parseClockTime } from '../../../device/films/wire';
import type { VideoEvents } from './videoView';

interface Cue {
  /** In seconds, like `end`. */
  start: number;
  end: number;
  text: string;
  atTop: boolean;
  /** The cue's line in its ASS file. */
  ass?: string;
}

const EVENT = /^Dialogue:[^,]*,([^,]*),([^,]*),(?:[^,]*,){6}(.*)$/;
/** Captures everything from an unclosed brace on. Searching again from each further brace could take minutes. */
const OVERRIDE_BLOCK = /\{[^}]*\}|(\{.*)/g;

/** Parses an event line of an ASS file. Returns null for any other line. */
export function parseAssCue(line: string, keepAss: boolean): Cue | null {
  const [, start, end, styled] = EVENT.exec(line) ?? [];
  if (start === undefined || end === undefined || styled === undefined) return null;
  const text = styled
    .replace(OVERRIDE_BLOCK, '$1')
    .replace(/\\[Nn]/g, '\n')
    .replace(/\\h/g, ' ')
    .trim();
  return {
    start: parseClockTime(start),
    end: parseClockTime(end),
    text,
    atTop: /\{[^{}]*\\an[789]/.test(styled),
    ass: keepAss ? line : undefined,
  };
}

/** The known cues of one text track, sorted by start time. */
export class CueList {
  private readonly cues: Cue[] = [];
  private readonly seen = new Set<string>();
  private header: readonly string[] = [];

  constructor(private readonly isAss = false) {}

  /**
   * Returns a function that takes the lines of the track's ASS file one by one. Cues that arrive again after a seek are
   * ignored. Two readers may run at the same time, so each collects the header itself.
   */
  reader(): (line: string) => void {
    let header: string[] | undefined;
    return (line) => {
      const cue = parseAssCue(line, this.isAss);
      if (line.startsWith('[Script Info]')) header = [];
      if (cue) {
        this.header = header ?? this.header;
        header = undefined;
        this.add(cue);
      } else if (line !== '') header?.push(line);
    };
  }

  add(cue: Cue): void {
    const key = `${cue.start.toFixed(2)} ${cue.end.toFixed(2)} ${cue.ass ?? cue.text}`;
    if (this.seen.has(key)) return;
    this.seen.add(key);
    let at = this.cues.length;
    while (at > 0 && this.cues[at - 1]!.start > cue.start) at--;
    this.cues.splice(at, 0, cue);
  }

  clear(): void {
    this.cues.length = 0;
    this.seen.clear();
  }

  /** Start times and durations of the cues, in milliseconds. */
  times(): { starts: number[]; durations: number[] } {
    return {
      starts: this.cues.map((cue) => Math.round(cue.start * 1000)),
      durations: this.cues.map((cue) => Math.round((cue.end - cue.start) * 1000)),
    };
  }

  at(time: number): VideoEvents['onTimedText'] {
    const now = this.cues.filter((cue) => cue.start <= time && time < cue.end);
    const joined = (atTop: boolean) =>
      now
        .filter((cue) => cue.atTop === atTop && cue.text !== '')
        .map((cue) => cue.text)
        .join('\n');
    const [text, topText] = [joined(false), joined(true)];
    const ass = now.flatMap((cue) => cue.ass ?? []).join('\n');
    return {
      text: text || undefined,
      topText: topText || undefined,
      ass: ass || undefined,
      assHeader: ass ? this.header.join('\n') : undefined,
    };
  }

  /** When the visible cues change next after `time`. */
  nextChange(time: number): number {
    let next = Number.POSITIVE_INFINITY;
    for (const { start, end } of this.cues) {
      if (start > time) return Math.min(next, start);
      if (end > time) next = Math.min(next, end);
    }
    return next;
  }
}
