import { canonicalSubtitleLanguage } from '../languages/languageLookup';

export interface DecodedSubtitle {
  text: string;
  charset: string;
}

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

/** A byte-order mark decides; else well-formed UTF-8 is that; else the file is in its language's usual code page. */
export function decodeSubtitleBytes(bytes: Uint8Array, language = ''): DecodedSubtitle {
  const marked = MARKS.find(([, mark]) => mark.every((byte, at) => bytes[at] === byte))?.[0];
  if (marked) {
    const whole = marked === 'utf-8' ? bytes : bytes.subarray(0, bytes.length - (bytes.length % 2));
    return { charset: marked, text: new TextDecoder(marked).decode(whole) };
  }
  try {
    return { charset: 'utf-8', text: new TextDecoder('utf-8', { fatal: true }).decode(bytes) };
  } catch {
    const charset = codePageOf(language);
    return { charset, text: new TextDecoder(charset).decode(bytes) };
  }
}
