import { canonicalSubtitleLanguage } from '../languages/languageLookup';
import type { Work } from '../slicedWork';

interface DecodedSubtitle {
  text: string;
  charset: string;
}

const BYTES_PER_TURN = 65_536;

const MARKS: readonly [charset: string, mark: number[]][] = [
  ['utf-8', [0xef, 0xbb, 0xbf]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
];

interface LanguageGroup {
  languages: readonly string[];
  /** Code pages, the most common first. */
  pages: readonly string[];
  /** Letters in nearly every line. Decoding with another code page gives far fewer of them. */
  frequent?: RegExp;
}

const WESTERN: LanguageGroup = { languages: [], pages: ['windows-1252'] };
const GROUPS: readonly LanguageGroup[] = [
  { languages: ['pol'], pages: ['windows-1250', 'iso-8859-2'], frequent: /[ąśź]/gi },
  { languages: ['cze', 'hrv', 'slv', 'bos'], pages: ['windows-1250', 'iso-8859-2'], frequent: /[šž]/gi },
  { languages: ['slo'], pages: ['windows-1250', 'iso-8859-2'], frequent: /[šžľ]/gi },
  { languages: ['hun', 'rum'], pages: ['windows-1250'] },
  { languages: ['rus', 'ukr'], pages: ['windows-1251', 'koi8-u', 'ibm866'], frequent: /[оеаиінтсрвл]/gi },
  // Written in Cyrillic or Latin. With the wrong code page, Cyrillic and Latin letters mix within words.
  { languages: ['srp'], pages: ['windows-1251', 'windows-1250', 'iso-8859-2'], frequent: /[а-я]{2}|[a-z][čćđšž]/gi },
  { languages: ['bul', 'mac', 'bel'], pages: ['windows-1251'] },
  { languages: ['gre'], pages: ['windows-1253'] },
  { languages: ['tur'], pages: ['windows-1254'] },
  { languages: ['heb'], pages: ['windows-1255'] },
  { languages: ['ara'], pages: ['windows-1256', 'iso-8859-6'], frequent: /[اليو]/g },
  { languages: ['per', 'urd'], pages: ['windows-1256'] },
  { languages: ['lit', 'lav', 'est'], pages: ['windows-1257'] },
  { languages: ['vie'], pages: ['windows-1258'] },
  { languages: ['tha'], pages: ['windows-874'] },
  { languages: ['kor'], pages: ['euc-kr'] },
  { languages: ['jpn'], pages: ['shift_jis', 'euc-jp'], frequent: /[ぁ-ん]/g },
  { languages: ['chi'], pages: ['gb18030', 'big5'], frequent: /[的我你是了不在他]/g },
];

function groupOf(language: string): LanguageGroup {
  const code = canonicalSubtitleLanguage(language) ?? '';
  return GROUPS.find(({ languages }) => languages.includes(code)) ?? WESTERN;
}

function* decodeAs(charset: string, bytes: Uint8Array): Work<DecodedSubtitle> {
  const decoder = new TextDecoder(charset);
  let text = '';
  for (let at = 0; at < bytes.length; at += BYTES_PER_TURN) {
    yield;
    text += decoder.decode(bytes.subarray(at, at + BYTES_PER_TURN), { stream: true });
  }
  return { charset, text: text + decoder.decode() };
}

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;
/** Replacement and control characters, which only appear if the code page is wrong. */
const NO_TEXT = /[\uFFFD\u0080-\u009F]/g;
const unreadable = ({ text }: DecodedSubtitle) => count(text, /\uFFFD/g);

/** Detects UTF-16 without a byte-order mark: every other byte of Latin text is zero. */
function utf16Without(bytes: Uint8Array): string | undefined {
  const sample = bytes.subarray(0, 512);
  const zeros = [0, 0];
  for (const [at, byte] of sample.entries()) if (byte === 0) zeros[at % 2]! += 1;
  const isMost = (zeroCount = 0) => zeroCount > sample.length / 8;
  if (isMost(zeros[1]) && !isMost(zeros[0])) return 'utf-16le';
  return isMost(zeros[0]) && !isMost(zeros[1]) ? 'utf-16be' : undefined;
}

/**
 * Accepts a few invalid bytes, since the file may be damaged. If it had another encoding, most bytes outside ASCII
 * would be invalid.
 */
const isUtf8 = (decoded: DecodedSubtitle) => unreadable(decoded) * 10 <= count(decoded.text, /[\u0080-\uFFFC]+/g);

/**
 * Decodes by the byte-order mark, if there is one. Otherwise detects UTF-16 and UTF-8, even with a few invalid bytes,
 * and tries the language's common code pages last.
 */
export function* decodeSubtitleBytes(bytes: Uint8Array, language = ''): Work<DecodedSubtitle> {
  const marked = MARKS.find(([, mark]) => mark.every((byte, at) => bytes[at] === byte))?.[0] ?? utf16Without(bytes);
  if (marked) {
    const whole = marked === 'utf-8' ? bytes : bytes.subarray(0, bytes.length - (bytes.length % 2));
    return yield* decodeAs(marked, whole);
  }
  const utf8 = yield* decodeAs('utf-8', bytes);
  if (isUtf8(utf8)) return utf8;
  const { pages, frequent } = groupOf(language);
  const candidates: DecodedSubtitle[] = [];
  for (const page of pages) candidates.push(yield* decodeAs(page, bytes));
  const score = ({ text }: DecodedSubtitle) => (frequent ? count(text, frequent) : 0) - count(text, NO_TEXT);
  return candidates.reduce((best, other) => (score(other) > score(best) ? other : best));
}
