import { expect, test } from 'vitest';
import { replaceLocale } from '#/i18n/localeState';
import { messagesEn } from '#/i18n/messagesEn';
import { canonicalSubtitleLanguage, getLanguageName, subtitleLanguageMatches } from './languageLookup';

test.each([
  ['pob', ['pt-BR', 'pt_br', 'brazilian', 'Português (Brasil)']],
  ['por', ['pt', 'pt-pt', 'Portuguese']],
  ['chi', ['zh-tw', 'zh-sg', '中文']],
  ['eng', ['en-US', ' english ']],
  ['hbs', ['sh', 'Serbo-Croatian']],
  ['xx', ['xx-YY']],
  [undefined, [' ', null]],
])('the code is %s for %j', (code, values) => {
  expect(values.map(canonicalSubtitleLanguage)).toEqual(values.map(() => code));
});

test.each([
  ['pt-BR', 'pt', true],
  ['bs', 'sh', true],
  ['sh', 'sr', true],
  ['bs', 'hr', false],
  ['', '', false],
])('%j matches %j: %s', (a, b, matches) => {
  expect(subtitleLanguageMatches(a, b)).toBe(matches);
});

test('language names follow the language of the app', () => {
  expect(['ger', 'und'].map(getLanguageName)).toEqual(['German', 'UND']);
  replaceLocale('fr', {});
  expect(getLanguageName('ger')).toBe('Allemand');
  replaceLocale('en', messagesEn);
});
