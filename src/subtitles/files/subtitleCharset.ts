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

const CODE_PAGES: Readonly<Record<string, readonly string[]>> = {
  'windows-1250': ['pol', 'cze', 'slo', 'hun', 'rum', 'hrv', 'slv', 'bos'],
  'windows-1251': ['rus', 'ukr', 'bul', 'srp', 'mac', 'bel'],
  'windows-1253': ['gre'],
  'windows-1254': ['tur'],
  'windows-1255': ['heb'],
  'windows-1256': ['ara', 'per', 'urd'],
};

function codePageOf(language: string): string {
  const code = canonicalSubtitleLanguage(language) ?? '';
  if (code === 'srp' && /latn/i.test(language)) return 'windows-1250';
  return Object.entries(CODE_PAGES).find(([, codes]) => codes.includes(code))?.[0] ?? 'windows-1252';
}

function* decodeAs(charset: string, bytes: Uint8Array, fatal = false): Work<DecodedSubtitle> {
  const decoder = new TextDecoder(charset, { fatal });
  let text = '';
  for (let at = 0; at < bytes.length; at += BYTES_PER_TURN) {
    yield;
    text += decoder.decode(bytes.subarray(at, at + BYTES_PER_TURN), { stream: true });
  }
  return { charset, text: text + decoder.decode() };
}

/** A byte-order mark decides; else well-formed UTF-8 is that; else the file is in its language's usual code page. */
export function* decodeSubtitleBytes(bytes: Uint8Array, language = ''): Work<DecodedSubtitle> {
  const marked = MARKS.find(([, mark]) => mark.every((byte, at) => bytes[at] === byte))?.[0];
  if (marked) {
    const whole = marked === 'utf-8' ? bytes : bytes.subarray(0, bytes.length - (bytes.length % 2));
    return yield* decodeAs(marked, whole);
  }
  try {
    return yield* decodeAs('utf-8', bytes, true);
  } catch {
    return yield* decodeAs(codePageOf(language), bytes);
  }
}
