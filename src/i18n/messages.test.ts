import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, test, vi } from 'vitest';
import { durationCompact, durationLeft, durationLong } from './durations';
import { formatLocale, getLocale, replaceLocale, subscribeLocale } from './localeState';
import { localizeApiError } from './localizeApiError';
import { localNames } from './localNames';
import { message, t, te } from './messages';
import { messagesEn } from './messagesEn';

afterEach(() => {
  replaceLocale('en', messagesEn);
  vi.restoreAllMocks();
});

const UP_TO_DATE = message('{count, plural, one {Your addon is up to date.} other {All # addons are up to date.}}');

test('plurals, selects and their fallbacks', () => {
  const minutes = message('{minutesCount, plural, one {{minutes} minute} other {{minutes} minutes}}');
  expect(t(minutes, { minutes: '1', minutesCount: 1 })).toBe('1 minute');
  expect(t(minutes, { minutes: '5', minutesCount: 5 })).toBe('5 minutes');
  expect(t(UP_TO_DATE, { count: 3 })).toBe('All 3 addons are up to date.');
  const turn = message('Turn {name} {when, select, true {off} other {on}}');
  expect(t(turn, { name: 'Subtitles', when: 'true' })).toBe('Turn Subtitles off');
  expect(t(turn, { name: 'Subtitles', when: 'false' })).toBe('Turn Subtitles on');

  expect(t('{m}m')).toBe('{m}m');
  expect(t('Status <text>{statusText}</text>', { statusText: 'Ended' })).toBe('Status <text>{statusText}</text>');

  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const unheardOf = message('A text that the app never shows');
  expect(t(unheardOf)).toBe(unheardOf);
  expect(warn).toHaveBeenCalledWith(`[i18n] missing key ${unheardOf}`);
});

test('rich texts pass the content of a tag to a function', () => {
  const bold = (content: React.ReactNode) => createElement('b', null, content);
  const result = t.rich('Longest sitting: <text>{formatDuration}</text>', { formatDuration: '3 h', text: bold });
  expect(renderToStaticMarkup(result)).toBe('Longest sitting: <b>3 h</b>');
  expect(t.rich('{h}h', { h: '2' })).toBe('2h');
});

test('missing texts fall back to English, with English plural rules', () => {
  const sent: string[] = [];
  const end = subscribeLocale((code) => sent.push(code));
  expect(t('{h}h', { h: '2' })).toBe('2h');
  replaceLocale('de', {
    [String(message('{h}h'))]: '{h} Std.',
    [String(message('System default'))]: '',
    [String(UP_TO_DATE)]: '{count, plural, one {#',
  });
  end();
  expect(t('{h}h', { h: '2' })).toBe('2 Std.');
  expect(te('{h}h', { h: '2' })).toBe('2h');
  expect(t('System default')).toBe('');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(t(UP_TO_DATE, { count: 1 })).toBe(UP_TO_DATE);
  expect(warn).toHaveBeenCalledExactlyOnceWith(`[i18n] missing key ${UP_TO_DATE}`);
  expect(durationLong(135)).toBe('2 h 15 min');
  replaceLocale('en', messagesEn);
  expect(sent).toEqual(['de']);
});

test('durations', () => {
  expect([0, 60, 125].map(durationCompact)).toEqual(['0m', '1h', '2h 5m']);
  expect([45, 120, 135].map(durationLong)).toEqual(['45 min', '2 h', '2 h 15 min']);
  expect(durationLeft(durationLong(120))).toBe('2 h left');
});

test('names of days and the date locale follow the language', () => {
  const english = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];
  const days = localNames('weekday', english, 1);
  expect([...days]).toEqual(english);
  expect(formatLocale('en-GB')).toBe('en-GB');
  replaceLocale('de', {});
  expect(days.slice(0, 2)).toEqual(['Mo', 'Di']);
  expect(days).toHaveLength(7);
  expect(formatLocale('en-GB')).toBe('de-u-nu-latn');
  replaceLocale('ar-XB', {});
  expect(days[0]).toBe('Mon');
  expect(formatLocale([])).toEqual([]);
  expect(getLocale()).toBe('ar-XB');
});

test('a backend error gets the text of its key', () => {
  const key = 'api.errors.sessionEndedPleaseSignInAgain';
  expect(localizeApiError({ messageKey: key, error: 'gone', code: 7 })).toEqual({
    messageKey: key,
    error: 'Session ended, please sign in again',
    code: 7,
  });
  const kids = localizeApiError({ messageKey: 'api.errors.aKidsProfileCanTSet', message: 'x' }) as { message: string };
  expect(kids.message).toMatch(/^A kids profile can't set/);

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const messageKey of [
    'api.errors.',
    'api.errors.not-a-key',
    message('System default'),
    'api.errors.unheardOf',
    7,
  ]) {
    const body = { messageKey, error: 'own words' };
    expect(localizeApiError(body)).toBe(body);
  }
  for (const body of [undefined, null, 'text', 4, [{ messageKey: key }]]) expect(localizeApiError(body)).toBe(body);
});
