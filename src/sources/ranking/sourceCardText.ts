import type { AddonStream } from '#/addons/addonTypes';
import { t } from '#/i18n/messages';

/** What a source's row shows of the add-on's own words. */
export interface SourceCardText {
  head: string;
  /** An empty line is a gap between two blocks. */
  body: string[];
}

/** Head and body together. */
const SOURCE_CARD_LINES = 6;

/** "[tag] label @ host/", which add-ons that gather others put before each name. */
const GATHERER_PREFIX = /^\[[^\]]*\]\s*(?!\s)[^@\n]*@\s*[^/\s]+\/\s*/;

const LANGUAGE_LINE = /[\u{1f1e6}-\u{1f1ff}]{2}|[🌐🗣]|\b(?:multi|dual)[ -]?(?:audio|subs?|langs?|languages?)\b/iu;

/** A list of languages is worth a second row. */
export const isLanguageLine = (line: string): boolean => LANGUAGE_LINE.test(line);

/** Blank lines count only between two others, and then as one. */
function addonTextLines(text = ''): string[] {
  const lines = text
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line, place, all) => line || all[place - 1]);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

function capped(body: string[]): string[] {
  if (body.length < SOURCE_CARD_LINES) return body;
  const kept = body.slice(0, SOURCE_CARD_LINES - 1);
  if (kept.at(-1) === '') kept.pop();
  return kept.with(-1, `${kept.at(-1)}…`);
}

/** The first of name, title and description is the head. The others follow, unless they say the same again. */
export function sourceCardLines({ name, title, description }: AddonStream): SourceCardText {
  const blocks = new Map<string, string[]>();
  for (const lines of [name?.replace(GATHERER_PREFIX, ''), title, description].map(addonTextLines)) {
    const wording = lines.map((line) => line.trim()).join('\n');
    if (wording && !blocks.has(wording)) blocks.set(wording, lines);
  }
  const [first = [], ...rest] = blocks.values();
  return {
    head: first.flatMap((line) => line.trim() || []).join(' · ') || t('Unknown Stream'),
    body: capped(rest.flatMap((lines, place) => (place > 0 ? ['', ...lines] : lines))),
  };
}
