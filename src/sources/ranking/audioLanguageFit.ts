import { getLanguageNativeName, subtitleLanguageIso1 } from '#/subtitles/languages/languageLookup';

const COUNTRIES_OF_LANGUAGE = {
  en: 'GB US AU CA',
  hi: 'IN',
  ru: 'RU',
  uk: 'UA',
  pt: 'PT BR',
  es: 'ES MX AR',
  fr: 'FR',
  de: 'DE',
  it: 'IT',
  ja: 'JP',
  ko: 'KR',
  zh: 'CN TW HK',
  pl: 'PL',
  tr: 'TR',
  ar: 'SA AE EG',
  nl: 'NL',
  cs: 'CZ',
  hu: 'HU',
  th: 'TH',
  vi: 'VN',
  id: 'ID',
  he: 'IL',
  el: 'GR',
  sv: 'SE',
  da: 'DK',
  no: 'NO',
  fi: 'FI',
  ro: 'RO',
  bg: 'BG',
  sr: 'RS',
  hr: 'HR',
  fa: 'IR',
  ur: 'PK',
};

const WORDS_OF_LANGUAGE = {
  en: 'english eng',
  hi: 'hindi hin tamil tam telugu tel malayalam kannada bengali marathi punjabi urdu',
  ru: 'russian rus',
  uk: 'ukrainian ukr',
  it: 'italian ita',
  fr: 'french truefrench vff vfq vf2 fre',
  de: 'german deutsch ger',
  es: 'spanish castellano latino esp spa',
  pt: 'portuguese dublado por',
  pl: 'polish lektor pldub',
  cs: 'czech cze',
  hu: 'hungarian hun',
  tr: 'turkish tur',
  ar: 'arabic ara',
  ko: 'korean kor',
  ja: 'japanese jpn',
  zh: 'chinese mandarin cantonese chi',
  nl: 'dutch flemish',
  sv: 'swedish',
  da: 'danish',
  no: 'norwegian',
  fi: 'finnish',
  el: 'greek',
  he: 'hebrew',
  ro: 'romanian',
  th: 'thai',
  vi: 'vietnamese',
};

const flagOf = (country: string) =>
  String.fromCodePoint(...[...country].map((letter) => letter.charCodeAt(0) + 0x1f1a5));

const signsOf = (table: Record<string, string>, signOf: (name: string) => string) =>
  Object.entries(table).flatMap(([language, names]) =>
    names.split(' ').map((name) => [signOf(name), language] as const),
  );

const LANGUAGE_OF_SIGN = new Map([...signsOf(COUNTRIES_OF_LANGUAGE, flagOf), ...signsOf(WORDS_OF_LANGUAGE, String)]);
const ANY_WORD = `(?:${Object.values(WORDS_OF_LANGUAGE).join(' ').replaceAll(' ', '|')})`;
/** Matches "Subs: English, French" or "Arabic.Subs". */
const SUBTITLES = new RegExp(
  `\\bsub(?:title)?s?\\b(?:[\\s.,:/&+-]*${ANY_WORD}\\b)+|\\b${ANY_WORD}[\\s.-]*sub(?:title)?s?\\b`,
  'gi',
);
const FLAGS_AND_WORDS = /[\u{1f1e6}-\u{1f1ff}]{2}|\w+/gu;

const MULTI = /\b(?:dual(?:[-. ]?audio)?|multi(?:[-. ]?(?:audio|lang))?)\b/i;
const DUBBED = /\b(?:dub|dubbed)\b/i;
const ORIGINAL = /\b(?:original|orig)\b/i;
/** Subtitle tags of anime, which don't tell the sound: "English Subbed" or "Multiple Subtitle] [ENG][POR-BR]". */
const ANIME_SUBTITLES = /\beng(?:lish)?\W*subbed\b|\bsub(?:title)?s?\](?:\s*\[[a-z]{3}(?:-[a-z]+)?\]){2,}/gi;
const CYRILLIC = /[\u0400-\u04ff]/;
/** A word in Cyrillic, apart from units and labels of numbers: "Размер: 2 ГБ" may stand beside any release. */
const CYRILLIC_NAME = /(?<!\p{L}|\d ?)[\u0400-\u04ff]+(?![\u0400-\u04ff]| ?: ?\d)/u;
/** Tags of Russian and Ukrainian releases for a voice-over by one or more speakers. */
const VOICE_OVER = /\b(?:mvo|dvo|avo)\b/i;

function detectAudioLanguages(text: string): Set<string> {
  const signs = text.toLowerCase().match(FLAGS_AND_WORDS) ?? [];
  return new Set(signs.flatMap((sign) => LANGUAGE_OF_SIGN.get(sign) ?? []));
}

/** The languages named in `release`, apart from those of its subtitles. */
export const audioLanguagesIn = (release: string): string[] => [
  ...detectAudioLanguages(release.replace(SUBTITLES, ' ')),
];

/** Whether `release` may have audio in several languages, of which it needn't name all. */
export const isMultiLanguage = (release: string): boolean =>
  MULTI.test(release) || audioLanguagesIn(release).length > 1;

function preferredCode(preferred: string | undefined): string {
  const given = preferred?.trim().toLowerCase() || 'en';
  return subtitleLanguageIso1(given) ?? given.split(/[-_]/)[0]!;
}

/**
 * Whether `text` contains a name or code of the language. Ignores two-letter codes, which are often words, such as "no"
 * or "it".
 */
const isNamed = (language: string, text: string): boolean =>
  (text.match(/\p{L}[\p{L}\p{M}]{2,}/gu) ?? []).some((word) => subtitleLanguageIso1(word) === language);

function hintsAtOtherSound(text: string, wanted: string): boolean {
  if (detectAudioLanguages(text.replace(SUBTITLES, ' ')).size > 0) return true;
  if (MULTI.test(text)) return false;
  if (CYRILLIC.test(text) || VOICE_OVER.test(text)) return !CYRILLIC.test(getLanguageNativeName(wanted));
  return DUBBED.test(text);
}

export type AudioLanguageFit = 'preferred' | 'unknown' | 'foreign';

/**
 * Whether `release` has audio in the preferred language. "foreign" if it points only to others. A release that names no
 * language is usually in English or, if it contains Cyrillic, in Russian: "preferred" for that one, and "unknown" for any
 * other language.
 */
export function audioLanguageFit(release: string, preferred: string | undefined): AudioLanguageFit {
  const wanted = preferredCode(preferred);
  const text = wanted === 'ja' ? release.replace(ANIME_SUBTITLES, ' ') : release;
  if (detectAudioLanguages(text).has(wanted) || (wanted === 'en' && ORIGINAL.test(text))) return 'preferred';
  const isOther = hintsAtOtherSound(text, wanted);
  const isUsual = wanted === 'en' || (wanted === 'ru' && CYRILLIC_NAME.test(text));
  if ((isUsual && !isOther) || isNamed(wanted, text)) return 'preferred';
  return isOther ? 'foreign' : 'unknown';
}
