import { chapterTitleWords } from './chapterTitleWords';
import { knownDuration, type SegmentCategory, type SkipSegment } from './skipSegments';

export interface FileChapter {
  title: string;
  /** Seconds. */
  start: number;
}

interface PreparedWord {
  tokens: string[];
  joined: string;
  /** True for languages without spaces between words. The word then matches anywhere in a title. */
  noSpace: boolean;
  whole: boolean;
  /** Null for words that mark a chapter as not skippable. */
  kind: SegmentCategory | null;
}

/** If words of equal length match, the earlier list wins. */
const LISTS = [
  ['ignore', null],
  ['postCredits', 'post-credits'],
  ['intro', 'intro'],
  ['recap', 'recap'],
  ['credits', 'outro'],
] as const;

const NO_SPACE_SCRIPTS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}]/u;

/** Lower case, without accents, numbers and version tags: "EDv2" becomes "ed". */
function chapterTokens(text: string): string[] {
  return text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC')
    .replace(/(\p{L})v(\p{N})/gu, '$1 $2')
    .split(/[^\p{L}\p{M}]+/u)
    .filter(Boolean);
}

function titleParts(title: string): { tokens: string[]; starts: number[] } {
  const tokens: string[] = [];
  const starts: number[] = [];
  for (const piece of title.split(/[-–—:|/([\]]+/)) {
    starts.push(tokens.length);
    tokens.push(...chapterTokens(piece));
  }
  return { tokens, starts };
}

let prepared: PreparedWord[] | undefined;

/** Sorted by length, so that the longest matching word wins. */
function preparedWords(): PreparedWord[] {
  prepared ??= LISTS.flatMap(([list, kind]) =>
    chapterTitleWords[list].map((word) => {
      const tokens = chapterTokens(word);
      const joined = tokens.join(' ');
      const whole = chapterTitleWords.wholeTitleOnly.includes(joined);
      return { tokens, joined, noSpace: NO_SPACE_SCRIPTS.test(joined), whole, kind };
    }),
  ).sort((a, b) => b.joined.length - a.joined.length);
  return prepared;
}

const runAt = (tokens: string[], word: string[], starts = [...tokens.keys()]) =>
  starts.some((start) => word.every((token, index) => tokens[start + index] === token));

export function chapterKind(title = ''): SegmentCategory | null {
  const { tokens, starts } = titleParts(title);
  // A chapter such as "Intro End" begins where the intro stops, so it isn't skipped.
  if (tokens.length > 1 && chapterTitleWords.endSuffix.includes(tokens.at(-1)!)) return null;
  const joined = tokens.join(' ');
  const winner = preparedWords().find((word) => {
    if (word.whole) return joined === word.joined;
    if (word.noSpace) return joined.includes(word.joined);
    // Words like "summary" also occur within scene names, so recap words count only at the start of the title or after
    // a separator such as a colon.
    return runAt(tokens, word.tokens, word.kind === 'recap' ? starts : undefined);
  });
  return winner?.kind ?? null;
}

/** In many anime, "Intro" is the scene before the opening, as in "Intro", "OP", "Part A". */
function isSceneBeforeOpening(title = '', next = ''): boolean {
  const [name, nextName] = [title, next].map((one) => chapterTokens(one).join(' '));
  return name === 'intro' && nextName !== 'intro' && chapterKind(next) === 'intro';
}

/** A chapter lasts until the next one starts. */
export function chapterSegments(chapters: readonly FileChapter[], duration: number): SkipSegment[] {
  if (!knownDuration(duration)) return [];
  const sorted = chapters.filter(({ start }) => Number.isFinite(start)).sort((a, b) => a.start - b.start);
  return sorted.flatMap(({ title, start }, index) => {
    const next = sorted[index + 1];
    const type = isSceneBeforeOpening(title, next?.title) ? null : chapterKind(title);
    return type ? [{ type, startTime: start, endTime: next?.start ?? duration }] : [];
  });
}
