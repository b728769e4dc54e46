/*
 * Compares the matcher with the built-in engine on random patterns and texts, then checks that
 * patterns prone to endless backtracking finish and that a realistic rule fits in the step limit.
 */
import { expect, test } from 'vitest';
import { compileSafePattern } from './compileSafePattern';

/**
 * A piece listed more than once is drawn more often: `)` is there three times, which helps to
 * close the groups that were opened.
 */
const PIECES = String.raw`a b B 1 . \d \s \. [ab] [^a\]] \b \B ^ $ | | ( ( (?: (?= (?! (?<= (?<! ) ) ) * + ? *? {2} {1,2} {2,} { \x61`;

test('matches like the built-in engine', () => {
  // The fixed seed gives the same patterns on each run, so a failure can be repeated.
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const madeOf = (pieces: string[], most: number) =>
    Array.from({ length: random(most + 1) }, () => pieces[random(pieces.length)]).join('');

  const results = { true: 0, false: 0 };
  for (let round = 0; round < 20_000; round++) {
    const [source, flags] = [madeOf(PIECES.split(' '), 8), ['i', 'im', 'is'][random(3)]!];
    const text = madeOf([...'aabA1 .\n{'], 8);
    const found = compileSafePattern(source, flags)?.(text);
    // Patterns that compile to null, such as an unclosed group, are skipped.
    if (found === undefined) continue;
    if (found !== new RegExp(source, flags).test(text)) expect.fail(`/${source}/${flags} in ${JSON.stringify(text)}`);
    results[`${found}`] += 1;
  }
  // Fails if nearly all rounds were skipped or had the same answer, as the comparison would then
  // prove little.
  expect(Math.min(results.true, results.false)).toBeGreaterThan(1000);
});

// Each of these would keep the built-in engine busy for longer than any test may run.
test.each([
  '(a+)+$',
  '(a|aa)*b',
  `${'.*'.repeat(30)}b`,
  `${'a?'.repeat(60)}a{60}b`,
  `${'('.repeat(60)}a*${')*'.repeat(60)}b`,
  '(((a{0,99}){0,99}){0,99}){99999999}b',
])('%s terminates', (source) => {
  // False is also the answer when the step limit ends the search.
  expect(compileSafePattern(source, 'i')?.(`${'a'.repeat(999)}!`)).toBe(false);
});

test('a long text with typical badge rules stays within the step limit', () => {
  const find = compileSafePattern(String.raw`(?=.*\b(?:2160p|4k)\b)(?=.*hdr)(?!.*\bcam\b).*remux.*\d+\.\d`, 'i');
  expect(find?.(`2160p HDR ${'word '.repeat(190)} REMUX 7.1`)).toBe(true);
});
