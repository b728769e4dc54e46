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

/** Of several the one that reads the file cleanly. */
const CODE_PAGES: Readonly<Record<string, readonly string[]>> = {
  'windows-1250': ['pol', 'cze', 'slo', 'hun', 'rum', 'hrv', 'slv', 'bos'],
  'windows-1251': ['rus', 'ukr', 'bul', 'srp', 'mac', 'bel'],
  'windows-1253': ['gre'],
  'windows-1254': ['tur'],
  'windows-1255': ['heb'],
  'windows-1256': ['ara', 'per', 'urd'],
  'windows-1257': ['lit', 'lav', 'est'],
  'windows-1258': ['vie'],
  'windows-874': ['tha'],
  'euc-kr': ['kor'],
  shift_jis: ['jpn'],
  'euc-jp': ['jpn'],
  gb18030: ['chi'],
  big5: ['chi'],
};

/** In nearly every line of a Chinese or Japanese text. Read with the wrong table it has hardly any. */
const FREQUENT_CHARACTERS = /[的我你是了不在他ぁ-ん]/g;

function codePagesOf(language: string): string[] {
  const code = canonicalSubtitleLanguage(language) ?? '';
  if (code === 'srp' && /latn/i.test(language)) return ['windows-1250'];
  const pages = Object.entries(CODE_PAGES).flatMap(([page, codes]) => (codes.includes(code) ? [page] : []));
  return pages.length > 0 ? pages : ['windows-1252'];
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
const unreadable = ({ text }: DecodedSubtitle) => count(text, /\uFFFD/g);

/** Every other byte of Latin text is zero there, as it is nowhere else. */
function utf16Without(bytes: Uint8Array): string | undefined {
  const sample = bytes.subarray(0, 512);
  const zeros = [0, 0];
  for (const [at, byte] of sample.entries()) if (byte === 0) zeros[at % 2]! += 1;
  const isMost = (zeroCount = 0) => zeroCount > sample.length / 8;
  if (isMost(zeros[1]) && !isMost(zeros[0])) return 'utf-16le';
  return isMost(zeros[0]) && !isMost(zeros[1]) ? 'utf-16be' : undefined;
}

/** In a long text a few bytes that are no UTF-8 are damage; in another code page most of them are none. */
const isUtf8 = (decoded: DecodedSubtitle) => unreadable(decoded) * 10 <= count(decoded.text, /[\u0080-\uFFFC]+/g);

/**
 * A byte-order mark decides; else what reads as UTF-16 or UTF-8, but for a few stray bytes, is that; else the file is in
 * one of its language's usual code pages.
 */
export function* decodeSubtitleBytes(bytes: Uint8Array, language = ''): Work<DecodedSubtitle> {
  const marked = MARKS.find(([, mark]) => mark.every((byte, at) => bytes[at] === byte))?.[0] ?? utf16Without(bytes);
  if (marked) {
    const whole = marked === 'utf-8' ? bytes : bytes.subarray(0, bytes.length - (bytes.length % 2));
    return yield* decodeAs(marked, whole);
  }
  const utf8 = yield* decodeAs('utf-8', bytes);
  if (isUtf8(utf8)) return utf8;
  const candidates: DecodedSubtitle[] = [];
  for (const page of codePagesOf(language)) candidates.push(yield* decodeAs(page, bytes));
  const score = (one: DecodedSubtitle) => count(one.text, FREQUENT_CHARACTERS) - unreadable(one);
  return candidates.reduce((best, other) => (score(other) > score(best) ? other : best));
}
