import type { AddonStream } from '#/addons/addonTypes';
import { t } from '#/i18n/messages';

export interface SourceCardText {
  head: string;
  /** An empty line is a gap between two blocks. */
  body: string[];
}

/** Limit for head and body together. */
const SOURCE_CARD_LINES = 6;

/** Matches "[tag] label @ host/", which aggregating add-ons put before each name. */
const AGGREGATOR_PREFIX = /^\[[^\]]*\]\s*(?!\s)[^@\n]*@\s*[^/\s]+\/\s*/;

const LANGUAGE_LINE = /[\u{1f1e6}-\u{1f1ff}]{2}|[🌐🗣]|\b(?:multi|dual)[ -]?(?:audio|subs?|langs?|languages?)\b/iu;

/** Whether `line` lists languages, and may therefore wrap to a second line. */
export const isLanguageLine = (line: string): boolean => LANGUAGE_LINE.test(line);

/** Drops blank lines at the start and end, and merges consecutive ones. */
function addonTextLines(text = ''): string[] {
  const lines = text
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line, index, all) => line || all[index - 1]);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

function capped(body: string[]): string[] {
  if (body.length < SOURCE_CARD_LINES) return body;
  const kept = body.slice(0, SOURCE_CARD_LINES - 1);
  if (kept.at(-1) === '') kept.pop();
  return kept.with(-1, `${kept.at(-1)}…`);
}

/** The first non-empty text of name, title and description becomes the head, the others the body. Drops duplicates. */
export function sourceCardLines({ name, title, description }: AddonStream): SourceCardText {
  const blocks = new Map<string, string[]>();
  for (const lines of [name?.replace(AGGREGATOR_PREFIX, ''), title, description].map(addonTextLines)) {
    const wording = lines.map((line) => line.trim()).join('\n');
    if (wording && !blocks.has(wording)) blocks.set(wording, lines);
  }
  const [first = [], ...rest] = blocks.values();
  return {
    head: first.flatMap((line) => line.trim() || []).join(' · ') || t('Unknown Stream'),
    body: capped(rest.flatMap((lines, index) => (index > 0 ? ['', ...lines] : lines))),
  };
}
