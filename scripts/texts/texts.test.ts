/*
 * Checks the text tooling from both ends: messages turned into the two test languages,
 * translations compared with their English texts, and code whose texts become IDs. Most cases are
 * tables of literal input and expected output. One test instead reads the English catalogue, so a
 * new text there can make it fail.
 */
import { expect, test } from 'vitest';
import { root } from '../prepare.mjs';
import { createTextIdLookup, readEnglish } from './catalogs.mjs';
import { shapeOf } from './messageShape.mjs';
import { accentMessage, bidiMessage } from './pseudoLocales.mjs';
import { textCalls, withIds } from './textsInCode.mjs';
import { checkTranslation, rowFaults } from './translationRules.mjs';
import { usageFaults } from './usage.mjs';

const UP_TO_DATE = '{count, plural, one {Your addon is up to date.} other {All # addons are up to date.}}';

// The added words depend on the number of letters, with the branches of a plural counted together.
// The last message has 19 + 20 = 39 letters, and 40 % of that is 15.6. Words are added until their
// length, spaces included, reaches it: " one two three" has 14 characters, and " four" makes it
// 19.
test.each([
  ['Not found', '[Ñöţ ƒöûñð one]'],
  ["Kids profiles can''t join Watch Party", "[Ķîðš þŕöƒîļéš çáñ''ţ ĵöîñ Ŵáţçĥ Þáŕţý one two three]"],
  ['TMDB is not configured on this server', '[TMDB îš ñöţ çöñƒîĝûŕéð öñ ţĥîš šéŕṽéŕ one two three]'],
  ['{weekday} {from}:00 to {to}:00: nothing', '[{weekday} {from}:00 ţö {to}:00: ñöţĥîñĝ one]'],
  ['{day}: {duration}', '[{day}: {duration}]'],
  [
    UP_TO_DATE,
    '[{count, plural, one {Ýöûŕ áððöñ îš ûþ ţö ðáţé.} other {Áļļ # áððöñš áŕé ûþ ţö ðáţé.}} one two three four]',
  ],
])('accents %s', (english, expected) => {
  expect(accentMessage(english)).toBe(expected);
});

// The brackets mark where the override characters belong. A doubled apostrophe is syntax and so
// splits a word, while the single one in "who's" doesn't. A # is a word outside a plural, but
// syntax directly inside one.
test.each([
  "⟦Keep⟧ ⟦the⟧ ⟦file⟧''⟦s⟧ ⟦styling⟧",
  "⟦Ask⟧ ⟦who's⟧ ⟦watching⟧",
  '⟦CSV⟧ ⟦(⟧Simkl ⟦/⟧ IMDb⟦)⟧',
  'Dolby Vision ⟦handling⟧',
  "⟦Status⟧ <text>{status}</text> '{'⟦#⟧'}'",
  '{seasons} ⟦season⟧{when, select, true {⟦s⟧} other {}}',
  '{daysCount, plural, one {{days}} other {# {days}⟦-day⟧ ⟦streak⟧}} ⟦now⟧',
])('turns the words of %s', (marked) => {
  const expected = marked.replaceAll('⟦', '\u202e').replaceAll('⟧', '\u202c');
  expect(bidiMessage(marked.replace(/[⟦⟧]/g, ''))).toBe(expected);
});

test('every English text keeps its arguments, choices and tags in both test languages', () => {
  for (const text of Object.values(readEnglish())) {
    const shape = shapeOf(text);
    // The text itself is in the array so that a failure shows which message it was.
    expect([text, shapeOf(accentMessage(text)), shapeOf(bidiMessage(text))]).toEqual([text, shape, shape]);
  }
});

const FILES = '{count} {n, plural, one {file} other {files}}';

test.each([
  ['de', '{count} {n, plural, one {Datei} other {Dateien}}', FILES, undefined],
  ['hr', '{count} {n, plural, one {datoteka} other {datoteka}}', FILES, 'n needs few one other'],
  ['id', '{count} {n} berkas', FILES, 'n is no plural'],
  ['de', 'Hallo {name', 'Hello {name}', 'does not parse'],
  ['de', 'Hallo {Name}', 'Hello {name}', 'its arguments'],
  ['de', 'Hallo', '<text>Hello</text>', 'its tags'],
  ['de', '{on, select, other {aus}}', '{on, select, true {on} other {off}}', 'its selects'],
  ['de', 'Eins. Zwei.', 'One.\n\nTwo.', 'line feeds'],
  ['de', 'Gib LÖSCHEN ein', 'Type DELETE', 'lacks "DELETE"'],
  ['de', 'Dolby-Vision-Modus', 'Dolby Vision mode', undefined],
  ['fr', "L'épisode", 'The episode', 'apostrophe'],
])('the %s text %s', (code, text, english, fault) => {
  // The expected array has one item at most, so a row that breaks a second rule fails too.
  expect(rowFaults(code, text, english)).toEqual(fault ? [expect.stringContaining(fault)] : []);
});

test('a fault names the language and the text, and a catalogue may lack a text', () => {
  const english = { '~a': 'Ask|to join', '~b': 'Hi {name}' };
  expect(checkTranslation('de', { '~a': 'Fragen {x}' }, english)).toEqual({
    faults: [expect.stringMatching(/^de "Ask\|to join": its arguments/)],
    missing: ['~b'],
  });
});

/**
 * The é takes two bytes in UTF-8 but one position in a string, so edits placed by byte offsets
 * would land one too far.
 */
const CODE = `// é
const TITLES = { open: message('Open'), long: message(
  // Why it is long.
  'A long text',
) };
t(isNew ? 'Open|verb' : "Don't", { n: t.rich('<b>{n}</b>') });
other('Open', t(TITLES.open));`;

test('texts are replaced with IDs, and line numbers stay the same', () => {
  const idOf = createTextIdLookup({ '~1': 'Open', '~2': 'Open|verb', '~3': 'A long text', '~4': "Don't" });
  expect(withIds(CODE, textCalls(CODE, 'a.ts'), idOf)).toBe(`// é
const TITLES = { open: ('~1'), long: (

'~3'
) };
t(isNew ? '~2' : '~4', { n: t.rich('${idOf('<b>{n}</b>')}') });
other('Open', t(TITLES.open));`);
  // This text isn't among the rows given to the lookup, yet it gets an ID.
  expect(idOf('<b>{n}</b>')).toMatch(/^~[0-9a-z]{4,7}$/);
});

test.each([
  ["t('Hi {name}')", 'lacks name'],
  ["t('Hi', { name })", 'does not ask for name'],
  ["te('Hi {name}', { ...names })", undefined],
  ["t('<b>Hi</b>')", 'has tags: use t.rich'],
  ["message('Hi {name')", 'does not parse'],
])('the use in %s', (code, fault) => {
  const faults = usageFaults({ path: `${root}/src/a.ts`, code: `\n${code};` });
  expect(faults).toEqual(fault ? [expect.stringMatching(new RegExp(`^src/a.ts:2: ".*" ${fault}`))] : []);
});
