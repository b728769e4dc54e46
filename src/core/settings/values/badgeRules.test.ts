import { expect, test } from 'vitest';
import {
  badgePreviewRows,
  compileBadgePattern,
  customBadgesFor,
  normalizeBadgeColor,
  parseBadgeRuleset,
} from './badgeRules';

test.each([
  ['#80FF0000', '#ff000080'],
  ['#FF0000', '#FF0000'],
  [' red ', 'red'],
  ['  ', undefined],
])('the colour "%s" is converted to %s', (given, expected) => {
  expect(normalizeBadgeColor(given)).toBe(expected);
});

test.each([
  ['(?im)^4k', 'Film\n4K', true],
  ['^4k', 'Film\n4K', false],
  ['(?x)abc', 'ABC', true],
  ['(?i)', 'anything', undefined],
  ['(', '(', undefined],
])('whether the pattern "%s" matches %j: %s', (pattern, text, expected) => {
  expect(compileBadgePattern(pattern)?.(text)).toBe(expected);
});

test('a ruleset is read from a list or from any field that contains the rules', () => {
  const rules = [
    { pattern: ' 4k ' },
    { name: 'no pattern' },
    { pattern: 'x', isEnabled: false, enabled: true, tagStyle: 'Border' },
  ];
  const expected = [
    { id: 'rule-0', name: 'rule-0', pattern: '4k', enabled: true, tagStyle: 'filled' },
    { id: 'rule-2', name: 'rule-2', pattern: 'x', enabled: false, tagStyle: 'outlined' },
  ];
  expect(parseBadgeRuleset(rules)).toEqual({ version: 1, rules: expected, enabled: true });
  expect(parseBadgeRuleset({ rules: [], data: rules, version: 3, source: 's' })).toEqual({
    version: 3,
    rules: expected,
    source: 's',
    enabled: true,
  });
  expect(() => parseBadgeRuleset('x')).toThrow('Ruleset must be a JSON array or object');
  expect(() => parseBadgeRuleset({ data: [1] })).toThrow('No valid badge rules found in the ruleset');
});

test('only the first six matches are shown, and file sizes do not match', () => {
  const ruleset = parseBadgeRuleset(['GB', 'MB', ...'abcdefg'].map((pattern) => ({ pattern, name: pattern })));
  expect(customBadgesFor('abcdefg 4.5 GB 700MB', ruleset)?.map(({ name }) => name)).toEqual([...'abcdef']);
  expect(customBadgesFor('4.5 GB', ruleset)).toBeNull();
  expect(customBadgesFor('abc', { ...ruleset, enabled: false })).toBeNull();
  expect(badgePreviewRows({ ...ruleset, enabled: false })).toEqual([]);
  expect(badgePreviewRows(parseBadgeRuleset([{ pattern: '1080p' }])).map(({ badges }) => badges.length)).toEqual([
    0, 1, 0,
  ]);
});
