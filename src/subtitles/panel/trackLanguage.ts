import { t } from '#/i18n/messages';
import { getLanguageName, subtitleLanguageRow, uiLanguageName } from '../languages/languageLookup';
import { SUBTITLE_LANGUAGES, type SubtitleLanguage } from '../languages/subtitleLanguages';

export interface LanguageInfo {
  languageCode?: string | null;
  /** A name for display. */
  language?: string | null;
  title?: string | null;
}

interface TrackLanguage {
  /** The table's code, "und", or "name:" and what the table doesn't know. */
  key: string;
  name: string;
  code: string | undefined;
}

interface Word {
  folded: string;
  from: number;
  to: number;
}

export const isNoLanguage = (code: string): boolean => /^(?:und|unknown|zxx|mis|mul)?$/i.test(code.trim());

const fold = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().trim();

/** Marks belong to their letters: the vowel signs of Indian scripts are marks. */
const titleWords = (text: string): Word[] =>
  [...text.matchAll(/[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu)].map(({ 0: word, index }) => ({
    folded: fold(word),
    from: index,
    to: index + word.length,
  }));

const longestFirst = (a: { words: Word[] }, b: { words: Word[] }) => b.words.length - a.words.length;

const standsAt = (title: readonly Word[], at: number, words: readonly Word[]) =>
  words.every(({ folded }, offset) => title[at + offset]?.folded === folded);

let namesByFirstWord: Map<string, { words: Word[]; row: SubtitleLanguage }[]> | undefined;

function languageNames() {
  if (!namesByFirstWord) {
    namesByFirstWord = new Map();
    const names = SUBTITLE_LANGUAGES.flatMap((row) =>
      [row.name, row.nativeName].map((name) => ({ row, words: titleWords(name) })),
    );
    for (const name of names.sort(longestFirst)) {
      const first = name.words[0]!.folded;
      namesByFirstWord.set(first, [...(namesByFirstWord.get(first) ?? []), name]);
    }
  }
  return namesByFirstWord;
}

function firstNamedLanguage(title: string): SubtitleLanguage | undefined {
  const words = titleWords(title);
  for (const [at, { folded }] of words.entries()) {
    const named = languageNames()
      .get(folded)
      ?.find((name) => standsAt(words, at, name.words));
    if (named) return named.row;
  }
  return undefined;
}

const MOST_REMEMBERED_TITLES = 500;
/** Sorting, counting and drawing a list each ask about the same titles. */
const languagesByTitle = new Map<string, SubtitleLanguage | undefined>();

/** The first language that a title names in words. Codes don't count: too many of them are words themselves. */
export function languageFromTitle(title: string | null | undefined): SubtitleLanguage | undefined {
  const key = title?.trim();
  if (!key) return undefined;
  if (!languagesByTitle.has(key)) {
    if (languagesByTitle.size > MOST_REMEMBERED_TITLES) languagesByTitle.clear();
    languagesByTitle.set(key, firstNamedLanguage(key));
  }
  return languagesByTitle.get(key);
}

export function trackLanguage({ languageCode, language, title }: LanguageInfo): TrackLanguage {
  const code = languageCode?.trim() ?? '';
  const ofRow = (row: SubtitleLanguage) => ({ key: row.code, name: uiLanguageName(row), code: row.code });
  const tagged = subtitleLanguageRow(code);
  if (tagged) return ofRow(tagged);
  if (language?.trim() && fold(language) !== 'unknown') {
    return { key: `name:${fold(language)}`, name: language, code: subtitleLanguageRow(language)?.code };
  }
  const titled = languageFromTitle(title);
  if (titled) return ofRow(titled);
  if (isNoLanguage(code)) return { key: 'und', name: t('Unknown'), code: undefined };
  return { key: `name:${code.toLowerCase()}`, name: getLanguageName(code), code: undefined };
}

export const collapsed = (text: string | null | undefined): string => (text ?? '').replace(/\s+/g, ' ').trim();

/** What is left when the language's name or code is cut from the title's start or end, with the marks around it. */
export function titleWithoutLanguage(title: string, code: string | undefined): string {
  const row = subtitleLanguageRow(code);
  if (!row) return title;
  const words = titleWords(title);
  const forms = [row.name, row.nativeName, row.code, row.iso1, ...(row.aliases ?? [])];
  for (const form of forms.map((text) => ({ words: titleWords(text) })).sort(longestFirst)) {
    const at = [0, words.length - form.words.length].find((place) => standsAt(words, place, form.words));
    if (at === undefined) continue;
    const before = title.slice(0, words[at]!.from).trimEnd();
    const after = title.slice(words[at + form.words.length - 1]!.to).trimStart();
    const isBracketed = /[([]$/.test(before) && /^[)\]]/.test(after);
    return collapsed(isBracketed ? `${before.slice(0, -1)} ${after.slice(1)}` : `${before} ${after}`)
      .replace(/^[\s\-–—·•:|,/_.)\]]+/, '')
      .replace(/(?<![\s\-–—·•:|,/_.([])[\s\-–—·•:|,/_.([]+$/, '')
      .replace(/^[([]([^()[\]]*)[)\]]$/, '$1')
      .trim();
  }
  return title;
}
