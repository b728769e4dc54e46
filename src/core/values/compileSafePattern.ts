/*
 * Tests untrusted regular expressions in bounded time. The built-in engine tries one path through a pattern after
 * another, which can take forever for patterns such as "(a+)+$". This one follows all paths at once: each part of the
 * pattern maps a set of positions in the text to the set of positions where it can end. A set is a bigint with one
 * bit per position. The built-in engine only matches single characters and anchors.
 */

type Part =
  | { kind: 'character' | 'anchor'; pattern: RegExp }
  | { kind: 'choice'; ways: Part[][] }
  | { kind: 'repeat'; part: Part; least: number; most: number }
  | { kind: 'look'; part: Part; isBehind: boolean; isNegative: boolean };

/** Limits nested repeats to some milliseconds. A pattern that needs more steps doesn't match. */
const MAX_STEPS = 20_000;

const TOKENS =
  /\(\?(?:<?[=!]|i?:|<[^>]*>)|(?:[*+?]|\{\d+(?:,\d*)?\})\??|\[(?:\\.|[^\]\\])*\]|\\(?:x[\da-fA-F]{2}|u[\da-fA-F]{4}|c[a-zA-Z]|0[0-7]{0,2}|.)|./gs;
const ANCHORS = ['^', '$', '\\b', '\\B'];

function repeatOf(token = ''): [least: number, most: number] | undefined {
  const [, least, comma, most] = /^\{(\d+)(,?)(\d*)\}/.exec(token) ?? [];
  if (least) return [Number(least), comma ? Number(most || Infinity) : Number(least)];
  return ({ '*': [0, Infinity], '+': [1, Infinity], '?': [0, 1] } as Record<string, [number, number]>)[token[0] ?? ''];
}

/** Consumes the tokens up to the end of a group or of the pattern. */
function parseChoice(tokens: string[], flags: string): Part {
  const ways: Part[][] = [[]];
  for (let token = tokens.shift(); token !== undefined && token !== ')'; token = tokens.shift()) {
    if (token === '|') {
      ways.push([]);
      continue;
    }
    const part = parsePart(token, tokens, flags);
    const repeat = repeatOf(tokens[0]);
    if (repeat) tokens.shift();
    ways.at(-1)!.push(repeat ? { kind: 'repeat', part, least: repeat[0], most: repeat[1] } : part);
  }
  return { kind: 'choice', ways };
}

function parsePart(token: string, tokens: string[], flags: string): Part {
  if (/^\\[1-9k]/.test(token)) throw new SyntaxError('What a group has matched is not known here');
  if (!token.startsWith('(')) {
    return { kind: ANCHORS.includes(token) ? 'anchor' : 'character', pattern: new RegExp(token, `${flags}g`) };
  }
  const part = parseChoice(tokens, flags);
  if (!/[=!]$/.test(token)) return part;
  return { kind: 'look', part, isBehind: token.includes('<'), isNegative: token.endsWith('!') };
}

/** Caches where each character pattern occurs in the last text, since many rules look for the same characters. */
let lastText = '';
const positionsInLastText = new Map<string, bigint>();

function positionsOf(pattern: RegExp, text: string): bigint {
  if (text !== lastText) positionsInLastText.clear();
  lastText = text;
  const key = pattern.flags + pattern.source;
  let positions = positionsInLastText.get(key);
  if (positions === undefined) {
    positions = 0n;
    for (const { index } of text.matchAll(pattern)) positions |= 1n << BigInt(index);
    positionsInLastText.set(key, positions);
  }
  return positions;
}

function isFound(whole: Part, text: string): boolean {
  const everywhere = (1n << BigInt(text.length + 1)) - 1n;
  const looks = new Map<Part, bigint>();
  let steps = 0;

  function follow(part: Part, from: bigint, backwards: boolean): bigint {
    if (from === 0n || ++steps > MAX_STEPS) return 0n;
    switch (part.kind) {
      case 'character':
        return backwards
          ? (from >> 1n) & positionsOf(part.pattern, text)
          : (from & positionsOf(part.pattern, text)) << 1n;
      case 'anchor':
        return from & positionsOf(part.pattern, text);
      case 'look': {
        // A lookahead holds where a match of its pattern can start. Matching backwards from every position finds these
        // positions. A lookbehind holds where a match can end, found by matching forwards.
        const found = looks.get(part) ?? follow(part.part, everywhere, !part.isBehind);
        looks.set(part, found);
        return from & (part.isNegative ? ~found : found);
      }
      case 'choice': {
        const next = (positions: bigint, inner: Part) => follow(inner, positions, backwards);
        return part.ways.reduce(
          (ends, way) => ends | (backwards ? way.reduceRight(next, from) : way.reduce(next, from)),
          0n,
        );
      }
      case 'repeat': {
        let newest = from;
        for (let count = 0; count < part.least && newest !== 0n; count++) newest = follow(part.part, newest, backwards);
        let reached = newest;
        for (let count = part.least; count < part.most && newest !== 0n; count++) {
          newest = follow(part.part, newest, backwards) & ~reached;
          reached |= newest;
        }
        return reached;
      }
    }
  }

  return follow(whole, everywhere, false) !== 0n && steps <= MAX_STEPS;
}

export type PatternTest = (text: string) => boolean;

/** Returns null for an invalid regular expression and for one with backreferences. */
export function compileSafePattern(source: string, flags: string): PatternTest | null {
  try {
    // Throws if the syntax is invalid.
    new RegExp(source, flags);
    const whole = parseChoice(source.match(TOKENS) ?? [], flags);
    return (text) => isFound(whole, text);
  } catch {
    return null;
  }
}
