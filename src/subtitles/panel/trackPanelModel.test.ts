import { expect, test } from 'vitest';
import {
  audioLine1,
  defaultLanguageChip,
  type SubtitlePanelEntry,
  subtitleBadges,
  subtitleLine1,
  subtitlePanelView,
  subtitleToTurnOn,
} from './trackPanelModel';

const entry = (key: string, languageCode: string, more: Partial<SubtitlePanelEntry> = {}): SubtitlePanelEntry => ({
  key,
  source: key.startsWith('online') ? 'online' : 'embedded',
  languageCode,
  forced: false,
  hearingImpaired: false,
  default: false,
  order: Number(key.at(-1)),
  ...more,
});

test.each([
  ['eng', 'English (SDH)', 'English · SDH'],
  ['eng', '[English]', 'English'],
  ['eng', 'eng', 'English'],
  ['fre', 'Commentaire - Francais', 'French · Commentaire'],
  ['pt-BR', 'Movie.2020.PT-BR', 'Portuguese (Brazil) · Movie.2020'],
  ['', 'Español Latino', 'Spanish · Latino'],
  ['und', 'Portuguese (Brazil)', 'Portuguese (Brazil)'],
  ['', 'हिन्दी', 'Hindi'],
  ['und', 'EN', 'Unknown · EN'],
  ['abc', '', 'ABC'],
])('the label of a subtitle in %j with the title %j', (code, title, line) => {
  expect(subtitleLine1(entry('embedded:0', code, { title }))).toBe(line);
});

test.each([
  ['und', 'English 5.1', 'English · 5.1'],
  ['abc', 'Director', 'ABC · Director'],
  ['', '', 'Track 3'],
])('the label of an audio track in %j with the title %j', (languageCode, title, line) => {
  expect(audioLine1({ key: '2', id: '2', order: 2, languageCode, title })).toBe(line);
});

const entries = [
  entry('embedded:0', 'und'),
  entry('embedded:1', 'fre', { format: 'pgs', forced: true, tag: 'Few lines' }),
  entry('embedded:2', 'fre', { default: true }),
  entry('online:0', 'ger'),
  entry('online:1', 'fr'),
  entry('online:2', 'eng'),
];

test('the subtitle in use comes first, then the preferred language, and missing chips fall back to all', () => {
  const view = (source: string, language: string, list = entries) =>
    subtitlePanelView({ entries: list, preferred: ['fr'], pinnedKey: 'online:2', source, language });
  const keys = ({ rows }: ReturnType<typeof view>) => rows.map(({ key }) => key).join(' ');
  expect(keys(view('all', 'all'))).toBe('online:2 embedded:2 embedded:1 online:1 embedded:0 online:0');
  expect(view('all', 'all').languageChips.map(({ label, count }) => `${label} ${count}`)).toEqual([
    'All languages 6',
    'French 3',
    'English 1',
    'German 1',
    'Unknown 1',
  ]);
  expect(keys(view('online', 'fre'))).toBe('online:1');
  expect(view('embedded', 'ger').language).toBe('all');
  expect(view('online', 'fre', entries.slice(1, 3))).toMatchObject({
    sourceChips: [],
    source: 'all',
    languageChips: [],
  });
});

test('the initial language chip, and the subtitle that the switch turns on', () => {
  expect(['online:0', 'off'].map((key) => defaultLanguageChip(entries, ['it', 'fr'], key))).toEqual(['ger', 'fre']);
  expect(['online:0', 'online:9'].map((key) => subtitleToTurnOn(entries, ['fr'], key)?.key)).toEqual([
    'online:0',
    'embedded:2',
  ]);
  expect(subtitleBadges(entries[1]!).map(({ text }) => text)).toEqual(['Embedded', 'Image', 'Forced', 'Few lines']);
});
