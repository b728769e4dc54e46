import type { Work } from '../slicedWork';
import { classifyAssEvent, legacyAlignment, type PlayResolution } from './assPlacement';
import { decodeAssEscapes, splitLazily, trimLines, withoutBlocks } from './markup';
import { type CueText, joinCues, type SubtitleCue } from './subtitleCues';

interface AssHeader {
  playRes: PlayResolution | null;
  /** Alignments by style name, in lower case. */
  styles: Map<string, number>;
  eventFormat: Columns;
}

/** The number of columns, and the index of each by its name. */
interface Columns {
  count: number;
  indexes: Map<string, number>;
}

const LINES_PER_TURN = 64;
const DIALOGUE = /^dialogue\s*:\s*/i;
const folded = (text: string) => text.trim().toLowerCase();
const linesOf = (text: string) => text.replaceAll('\r', '').split('\n');

function readColumns(format: string): Columns {
  const names = format.split(',').map(folded);
  return { count: names.length, indexes: new Map(names.map((name, index) => [name, index] as const).reverse()) };
}

const USUAL_EVENT_FORMAT = readColumns('layer,start,end,style,name,marginl,marginr,marginv,effect,text');

function parseAssHeader(lines: readonly string[]): AssHeader {
  const header: AssHeader = { playRes: null, styles: new Map(), eventFormat: USUAL_EVENT_FORMAT };
  const resolution = { x: 0, y: 0 };
  let section = '';
  let isLegacy = false;
  let styleFormat: Columns | undefined;

  function readStyle(fields: string[]) {
    const field = (name: string) => fields[styleFormat?.indexes.get(name) ?? -1];
    const name = field('name');
    const given = Number(field('alignment'));
    const alignment = isLegacy ? legacyAlignment(given) : given;
    if (name !== undefined && alignment && alignment >= 1 && alignment <= 9) header.styles.set(folded(name), alignment);
  }

  for (const whole of lines) {
    const line = whole.trim();
    const colon = line.indexOf(':');
    if (line.startsWith('[')) {
      const name = line.toLowerCase();
      section = name.includes('styles') ? 'styles' : name;
      isLegacy ||= name === '[v4 styles]';
    } else if (colon !== -1) {
      const key = folded(line.slice(0, colon));
      const value = line.slice(colon + 1);
      if (section === 'styles' && key === 'format') styleFormat = readColumns(value);
      if (section === 'styles' && key === 'style') readStyle(value.split(','));
      if (section === '[events]' && key === 'format') header.eventFormat = readColumns(value);
      if (section === '[script info]' && key === 'playresx') resolution.x = Number(value);
      if (section === '[script info]' && key === 'playresy') resolution.y = Number(value);
    }
  }
  return { ...header, playRes: resolution.x > 0 && resolution.y > 0 ? resolution : null };
}

/** NaN if the field contains no time. */
function assTime(field: string): number {
  const [, hours, minutes, seconds, fraction = ''] = /(?<!\d)(\d+):(\d\d?):(\d\d?)(?:[.,](\d+))?/.exec(field) ?? [];
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(`${seconds}.${fraction}`);
}

const assTextToPlain = (text: string): string => trimLines(decodeAssEscapes(withoutBlocks(text, '{', '}')));

/** Karaoke scripts mark their events with "fx", and give each syllable of a song a position of its own. */
const isSyllable = (effect: string, styled: string, text: string): boolean =>
  effect === 'fx' && /\\pos/i.test(styled) && /^\S{1,3}$/.test(text);

/** Undefined for a line that isn't dialogue, is hidden or has no text. The times may be NaN. */
function parseEventLine(line: string, { eventFormat, styles, playRes }: AssHeader): SubtitleCue | undefined {
  const lead = DIALOGUE.exec(line)?.[0];
  if (!lead) return undefined;
  const pieces = line.slice(lead.length).split(',');
  const field = (name: string) => {
    const index = eventFormat.indexes.get(name) ?? -1;
    // The last column may contain commas.
    return index === eventFormat.count - 1 ? pieces.slice(index).join(',') : (pieces[index] ?? '');
  };
  const style = folded(field('style'));
  const styled = field('text');
  const alignment = style ? (styles.get(style) ?? styles.get('default')) : undefined;
  const region = classifyAssEvent(styled, alignment, playRes);
  const text = assTextToPlain(styled);
  // Text in the middle of the picture is a sign, too.
  if (region === 'hidden' || region === 'middle' || !text) return undefined;
  if (isSyllable(field('effect'), styled, text)) return undefined;
  return { start: assTime(field('start')), end: assTime(field('end')), text, region };
}

export function* parseAssCues(text: string): Work<SubtitleCue[]> {
  const events: string[] = [];
  const others: string[] = [];
  let inEvents = false;
  for (const whole of splitLazily(text, /\n/g)) {
    if ((events.length + others.length) % LINES_PER_TURN === 0) yield;
    const line = whole.replaceAll('\r', '').trim();
    if (line.startsWith('[')) inEvents = line.toLowerCase() === '[events]';
    (inEvents && DIALOGUE.test(line) ? events : others).push(line);
  }
  // Parsed before all events, since a file may define styles after the events that use them.
  const header = parseAssHeader(others);
  const cues: SubtitleCue[] = [];
  for (const [index, line] of events.entries()) {
    if (index % LINES_PER_TURN === 0) yield;
    const cue = parseEventLine(line, header);
    if (cue && Number.isFinite(cue.start + cue.end)) cues.push(cue);
  }
  return cues.sort((a, b) => a.start - b.start);
}

/** The text of an embedded track's current events. Null if `events` contains none. */
export function assEventsToCueText(events: string, headerText: string): CueText | null {
  if (!/dialogue\s*:/i.test(events)) return null;
  const header = parseAssHeader(linesOf(headerText));
  return joinCues(linesOf(events).flatMap((line) => parseEventLine(line.trim(), header) ?? []));
}
