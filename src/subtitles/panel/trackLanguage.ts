import { t } from '#/i18n/messages';
import { findSubtitleLanguage, getLanguageName, uiLanguageName } from '../languages/languageLookup';
import { SUBTITLE_LANGUAGES, type SubtitleLanguage } from '../languages/subtitleLanguages';

export interface LanguageInfo {
  languageCode?: string | null;
  /** A name for display. */
  language?: string | null;
  title?: string | null;
}

interface TrackLanguage {
  /** A code in `SUBTITLE_LANGUAGES`, "und", or "name:" with an unlisted language. */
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

/** Words may contain combining marks, such as the vowel signs of Indian scripts. */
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

const MAX_REMEMBERED_TITLES = 500;
/** Cached, since sorting, counting and rendering a list all look up the same titles. */
const languagesByTitle = new Map<string, SubtitleLanguage | undefined>();

/** The first language that a title names. Codes are ignored, since many of them are also words. */
export function languageFromTitle(title: string | null | undefined): SubtitleLanguage | undefined {
  const key = title?.trim();
  if (!key) return undefined;
  if (!languagesByTitle.has(key)) {
    if (languagesByTitle.size > MAX_REMEMBERED_TITLES) languagesByTitle.clear();
    languagesByTitle.set(key, firstNamedLanguage(key));
  }
  return languagesByTitle.get(key);
}

export function trackLanguage({ languageCode, language, title }: LanguageInfo): TrackLanguage {
  const code = languageCode?.trim() ?? '';
  const ofRow = (row: SubtitleLanguage) => ({ key: row.code, name: uiLanguageName(row), code: row.code });
  const tagged = findSubtitleLanguage(code);
  if (tagged) return ofRow(tagged);
  if (language?.trim() && fold(language) !== 'unknown') {
    return { key: `name:${fold(language)}`, name: language, code: findSubtitleLanguage(language)?.code };
  }
  const titled = languageFromTitle(title);
  if (titled) return ofRow(titled);
  if (isNoLanguage(code)) return { key: 'und', name: t('Unknown'), code: undefined };
  return { key: `name:${code.toLowerCase()}`, name: getLanguageName(code), code: undefined };
}

export const collapseWhitespace = (text: string | null | undefined): string => (text ?? '').replace(/\s+/g, ' ').trim();

/** Removes the language's name or code from the start or end of a title, with the punctuation around it. */
export function titleWithoutLanguage(title: string, code: string | undefined): string {
  const row = findSubtitleLanguage(code);
  if (!row) return title;
  const words = titleWords(title);
  const forms = [row.name, row.nativeName, row.code, row.iso1, ...(row.aliases ?? [])];
  for (const form of forms.map((text) => ({ words: titleWords(text) })).sort(longestFirst)) {
    const at = [0, words.length - form.words.length].find((index) => standsAt(words, index, form.words));
    if (at === undefined) continue;
    const before = title.slice(0, words[at]!.from).trimEnd();
    const after = title.slice(words[at + form.words.length - 1]!.to).trimStart();
    const isBracketed = /[([]$/.test(before) && /^[)\]]/.test(after);
    return collapseWhitespace(isBracketed ? `${before.slice(0, -1)} ${after.slice(1)}` : `${before} ${after}`)
      .replace(/^[\s\-–—·•:|,/_.)\]]+/, '')
      .replace(/(?<![\s\-–—·•:|,/_.([])[\s\-–—·•:|,/_.([]+$/, '')
      .replace(/^[([]([^()[\]]*)[)\]]$/, '$1')
      .trim();
  }
  return title;
}
