import type { AddonStream } from '../addonTypes';

// Add-ons say what a stream is in free text alone. These read one fact each out of it.

const SEPARATORS = /[[\]()<>{}【】〔〕「」『』｛｝《》（）、，。：；！？·・／｜]/g;
const INVISIBLE = /\u200b|\u200c|\u200d|\ufeff/g;

/** "GB", "GiB", "ГБ" and the French "Go", which is also a word: "Ready 2 Go". */
const UNIT = '(?:[TGMK]i?b|[ТГМК]и?б|(?<=\\d[.,]\\d+\\s*)[GM]o|(?<=\\d{3}\\s*)Mo)';
const UNIT_END = '(?![a-zа-яё\\d_])';
// A number is read from its first digit only, or a long run of digits would be tried once from each of them.
const AMOUNT = `(?<!\\d)(\\d{1,3}(?:(?:,\\d{3})+\\.|(?:\\.\\d{3})+,)\\d+|\\d+(?:[.,]\\d+)?)\\s*(${UNIT})`;
const EVERY_SIZE = new RegExp(`${AMOUNT}${UNIT_END}(?!/[sс])`, 'gi');
/** "5.1 MB/s" and "7.1 Mbps" are no sound. */
const EVERY_SIZE_OR_SPEED = new RegExp(`${AMOUNT}(?:ps|it|ит)?${UNIT_END}`, 'gi');

/** How many people share, like or rate something: "3.4k" is no 4K, "2160 seeds" no picture and "7.1/10" no sound. */
const EVERY_COUNT = new RegExp(
  [
    '(?<![\\p{L}\\p{N}.,_-])\\d{1,3}[.,]\\d+K(?!\\.?[\\p{L}\\p{N}])',
    '(?:[👤👥🌱]|(?:SEED(?:ER)?|PEER|LIKE|VIEW)S? ?:) ?:? ?\\d[\\d.,]*K?(?![\\p{L}\\p{N}])',
    '(?<![\\p{L}\\p{N}.,])\\d[\\d.,]*K? ?(?:SEED(?:ER)?|PEER|LIKE|VIEW|VOTE)S?(?![\\p{L}\\p{N}]| ?:? ?\\d)',
    '(?:⭐\\uFE0F?|IMDB) ?:? ?\\d\\.\\d(?!\\d)',
    '(?<!\\d)\\d\\.\\d ?\\/ ?10(?![\\p{L}\\p{N}]|[ -]BIT)',
  ].join('|'),
  'gu',
);

/** In upper case and with single spaces. */
export const withoutCounts = (text: string): string =>
  text.toUpperCase().replace(/\s+/g, ' ').replace(EVERY_COUNT, ' ').trim();

/** The form that every token test expects: upper case, brackets as spaces, single spaces, no sizes, speeds or counts. */
export const normalizeText = (text: string): string =>
  withoutCounts(text.replace(SEPARATORS, ' ').replace(INVISIBLE, '').replace(EVERY_SIZE_OR_SPEED, ' '));

/** Those that are not empty, as one text with a line or more for each. */
export const joinTexts = (...texts: (string | null | undefined)[]): string => texts.filter(Boolean).join('\n');

const GAP = '[^\\p{L}\\p{N}\\n]';
/** What a line may begin with all the same: a site, a group in brackets, a year, an episode's number, or signs. */
const BEFORE_NAME = `(?:www\\.\\S+\\s)?(?:\\[[^\\]\\n]*\\]|(?:\\d{4}|s\\d+${GAP}?e\\d+|\\d+x\\d+)(?=${GAP})|(?![[👤👥🌱💾📦])${GAP})*`;
/** A count or a size: "9 seeds" is not about the film "9". */
const AFTER_COUNT = `[\\d.,]* *(?:${UNIT}|seed|peer|👤|👥|🌱)`;

/**
 * Without a film's own name, where a line begins with it: "The Italian Clockmaker" tells nothing of the sound. Further on
 * the same word may well be about the release, as in "Blu-Ray".
 */
function withoutName(text: string, filmName: string): string {
  const words = filmName.match(/[\p{L}\p{N}]+/gu);
  if (!words) return text;
  const name = words.join(`${GAP}*`);
  return text.replace(new RegExp(`^(${BEFORE_NAME})${name}(?![\\p{L}\\p{N}]|${AFTER_COUNT})`, 'gimu'), '$1');
}

/** What a stream's text says of the release, and not of the film or the episode that it was found for. */
export const releaseWords = (text: string | undefined, { foundFor = [] }: Pick<AddonStream, 'foundFor'>): string =>
  foundFor.reduce(withoutName, text ?? '');

/** A hyphen stands for any way to part two words, or none: "WEB-DL" is also "WEBDL" and "WEB.DL". */
const anyOf = (names: string[]) =>
  names.map((name) => name.replaceAll('+', '\\+').replaceAll('-', '[ .:_-]?')).join('|');

/** Finds any of them between characters that are neither letters nor digits. */
const tokens = (...names: string[]) => new RegExp(`(?<![A-Z0-9])(?:${anyOf(names)})(?![A-Z0-9])`);

/** The same, with a channel layout allowed right after the name: "DDP5.1", or "DDP5 1" where all dots were taken out. */
const audioTokens = (...names: string[]) =>
  new RegExp(`(?<![A-Z0-9])(?:${anyOf(names)})[.\\s-]?(?:\\d[. ]\\d)?(?![A-Z0-9])`);

type Table<Value> = readonly (readonly [Value, RegExp])[];

const firstHit = <Value>(table: Table<Value>, text: string): Value | undefined =>
  table.find(([, pattern]) => pattern.test(text))?.[0];

/** Sport is marked with its frame rate, as in "1080p50". */
const lines = (height: number) => `${height}[PI](?:\\d\\d)?`;
/** Bars above and below a wide picture are often cut off, so only the width tells. */
const across = (width: number) => `${width} ?[X×] ?\\d{3,4}`;

const RESOLUTIONS = [
  ['2160p', tokens(lines(2160), '4K', across(3840), '2160')],
  ['1440p', tokens(lines(1440), 'QHD', 'WQHD', across(2560))],
  ['1080p', tokens(lines(1080), 'FHD', 'FULL-HD', across(1920))],
  ['720p', tokens(lines(720), across(1280))],
  ['576p', tokens(lines(576))],
  ['480p', tokens(lines(480))],
  // A whole disc names no resolution. What was made from one may have a smaller picture.
  ['2160p', tokens('UHD-BLU-RAY')],
] as const;

const UHD = tokens('UHD');

/** Too vague to be believed anywhere but in the name. */
const VAGUE_RESOLUTIONS = [
  ['2160p', UHD],
  ['720p', tokens('HD')],
] as const;

const SOURCES = [
  ['Remux', tokens('REMUX', 'BDREMUX')],
  ['WEB-DL', tokens('WEB-DL')],
  ['WEBRip', tokens('WEB-RIP', 'WEB-DL-RIP')],
  ['BDRip', tokens('BD-RIP', 'BR-RIP')],
  ['HDRip', tokens('HD-RIP')],
  ['BluRay', tokens('BLU-RAY', 'BLURAYRIP', 'BDMV', 'BD', 'BD25', 'BD50', 'BDISO', 'HD-DVD')],
  ['DVDRip', tokens('DVD-RIP', 'DVD-R', 'DVD', 'DVD5', 'DVD9')],
  ['HDTV', tokens('HDTV', 'HDTV-RIP', 'PDTV', 'SDTV', 'DVBRIP')],
  // How series are usually marked. Last, because an add-on's own words may hold it too.
  ['WEB-DL', tokens('WEB')],
] as const;

const CODECS = [
  ['HEVC', tokens('HEVC', 'X-265', 'H-265')],
  ['AV1', tokens('AV1', 'AV01')],
  ['AVC', tokens('AVC', 'X-264', 'H-264')],
  ['XviD', tokens('XVID')],
  ['DivX', tokens('DIVX')],
] as const;

const ATMOS = audioTokens('ATMOS');

/** The longer names come first: "DTS-HD" also holds "DTS", and "DD+" holds "DD". */
const AUDIO_FORMATS = [
  ['Atmos', ATMOS],
  ['Atmos', audioTokens('DDPA')],
  ['DTS:X', audioTokens('DTS-X')],
  ['TrueHD', audioTokens('TRUE-HD')],
  ['DTS-HD MA', audioTokens('DTS-HD-MA')],
  ['DTS-HD', audioTokens('DTS-HD', 'DTS-HD-HR', 'DTS-HR')],
  ['DD+', audioTokens('E-AC-3', 'DDP', 'DD+', 'DD-PLUS', 'DOLBY-DIGITAL-PLUS')],
  ['FLAC', audioTokens('FLAC')],
  ['DTS', audioTokens('DTS')],
  ['AC3', audioTokens('AC-3', 'DD', 'DOLBY-DIGITAL')],
  ['AAC', audioTokens('AAC')],
  ['Opus', audioTokens('OPUS')],
] as const;

/** Without its dot only right after the name of a format. */
const layout = (front: number, bass: number) =>
  new RegExp(
    `(?<!\\d)${front}\\.${bass}(?!\\d)|(?<=(?:DDPA?|DD|AC3|AAC|DTS|HD|MA|FLAC|ATMOS) ?)${front} ${bass}(?!\\d)`,
  );

const CHANNEL_LAYOUTS = [
  ['7.1', layout(7, 1)],
  ['6.1', layout(6, 1)],
  ['5.1', layout(5, 1)],
  ['2.0', layout(2, 0)],
  ['2.0', tokens('STEREO')],
] as const;

const JUNK_LABELS = [
  ['Screener', tokens('SCREENER', 'SCR', 'DVD-SCREENER', 'DVD-SCR', 'BD-SCR', 'WEB-SCR')],
  ['Workprint', tokens('WORKPRINT')],
  ['CAM', tokens('CAM', 'CAM-RIP', 'HDCAM', 'HDCAM-RIP', 'HQCAM', 'PRE-DVD', 'PRE-DVD-RIP', 'PDVD', 'PDVD-RIP')],
  ['TS', tokens('TS', 'TS-RIP', 'HDTS', 'HDTS-RIP', 'HQTS', 'HD-TC', 'TELESYNC', 'TELECINE')],
] as const;

type ValueOf<Rows extends Table<string>> = Rows[number][0] | 'unknown';

export type Resolution = ValueOf<typeof RESOLUTIONS>;
export type ReleaseSource = ValueOf<typeof SOURCES>;
export type VideoCodec = ValueOf<typeof CODECS>;
export type AudioFormat = ValueOf<typeof AUDIO_FORMATS>;
export type ChannelLayout = ValueOf<typeof CHANNEL_LAYOUTS>;
export type HdrFormat = 'HDR_DV' | 'DV_ONLY' | 'HDR10_PLUS' | 'HDR10' | 'HLG' | 'SDR';

export const parseResolution = (name: string, fullText: string): Resolution =>
  firstHit(RESOLUTIONS, name) ?? firstHit(RESOLUTIONS, fullText) ?? firstHit(VAGUE_RESOLUTIONS, name) ?? 'unknown';
export const parseSource = (text: string): ReleaseSource => firstHit(SOURCES, text) ?? 'unknown';
export const parseCodec = (text: string): VideoCodec => firstHit(CODECS, text) ?? 'unknown';
export const parseAudio = (text: string): AudioFormat => firstHit(AUDIO_FORMATS, text) ?? 'unknown';
export const parseChannels = (text: string): ChannelLayout => firstHit(CHANNEL_LAYOUTS, text) ?? 'unknown';
/** What kind of recording from a cinema or an unfinished copy it is, if it is one. */
export const parseJunkLabel = (text: string): string | undefined => firstHit(JUNK_LABELS, text);

const DOLBY_VISION = tokens('DV', 'DOVI', 'DVHE', 'DVH1', 'DOLBY-VISION');
const GENERIC_HDR = tokens('HDR', 'BT-2020', 'REC-2020', 'WCG', 'PQ');
const SDR = tokens('SDR');
const HLG = tokens('HLG');

export const hasUHD = (text: string): boolean => UHD.test(text);
export const hasAtmos = (text: string): boolean => ATMOS.test(text);
export const hasHLG = (text: string): boolean => HLG.test(text);
export const hasDolbyVision = (text: string): boolean => DOLBY_VISION.test(text) || /DV[.\s-]?HDR/.test(text);
export const hasHDR10Plus = (text: string): boolean => /HDR[.\s-]?10[.\s-]?(?:\+|PLUS)|HDR10P/.test(text);
export const hasHDR10 = (text: string): boolean => !hasHDR10Plus(text) && /HDR[.\s-]?10(?![+P])/.test(text);
export const hasGenericHDR = (text: string): boolean =>
  !SDR.test(text) && (GENERIC_HDR.test(text) || /SMPTE[.\s-]?(?:2084|ST[.\s-]?2086)/.test(text));

export function parseHdrFormat(text: string): HdrFormat {
  const base = hasHDR10Plus(text) ? 'HDR10_PLUS' : hasHDR10(text) || hasGenericHDR(text) ? 'HDR10' : undefined;
  if (hasDolbyVision(text)) return base ? 'HDR_DV' : 'DV_ONLY';
  return base ?? (hasHLG(text) ? 'HLG' : 'SDR');
}

// The rest read the text as the add-on wrote it.

/** Stand right before and right after the size of everything that the file comes with. */
const BEFORE_PACK = /\b(?:pack|season|total)(?:\s+size)?[\s:]*$/i;
const AFTER_PACK = /^[\s(]*(?:pack|total)\b/i;

const CYRILLIC_UNITS: Record<string, string> = { Т: 'T', Г: 'G', М: 'M', К: 'K' };

/** The first size that the text names for the file, with a decimal point and the unit in upper case. */
export function writtenSize(text: string): { amount: string; unit: string } | undefined {
  const sizes = [...text.matchAll(EVERY_SIZE)];
  const ofFile = sizes.find(
    ({ index, 0: size }) =>
      !BEFORE_PACK.test(text.slice(0, index)) && !AFTER_PACK.test(text.slice(index + size.length)),
  );
  const [, amount, unit] = ofFile ?? sizes[0] ?? [];
  if (!amount || !unit) return undefined;
  const letter = unit.charAt(0).toUpperCase();
  return {
    // Of several signs only the last one is the decimal point.
    amount: amount.replace(/[.,](?=.*[.,])/g, '').replace(',', '.'),
    unit: `${CYRILLIC_UNITS[letter] ?? letter}B`,
  };
}

const MIB_PER_UNIT: Record<string, number> = { TB: 1024 ** 2, GB: 1024, MB: 1, KB: 1 / 1024 };

export function parseSizeMb(text: string): number | null {
  const size = writtenSize(text);
  const mb = size ? Number(size.amount) * MIB_PER_UNIT[size.unit]! : Number.NaN;
  return Number.isFinite(mb) ? mb : null;
}

/** "1,204", "1204", "1.2k" */
const COUNT = '(?:(\\d+(?:[.,]\\d+)?)k(?![a-z\\d])|(\\d{1,3}(?:[,.]\\d{3})+(?!\\d)|\\d+))';
/** In "12 seeds 9 peers" and "12 seeds 4K" the count stands before the word; in "2022 seeds 12" a year does. */
const SEEDERS_AFTER_MARK = new RegExp(
  `(?:(?:👤|👥|🌱) *:?|seed(?:er)?s? *:|(?<!(?<!(?:19|20)\\d)\\d *)seed(?:er)?s?)\\s*(?!\\d[\\d.,]*\\s*${UNIT}${UNIT_END})${COUNT}`,
  'i',
);
const SEEDERS_BEFORE_MARK = new RegExp(`(?<![\\d,.])${COUNT}\\s*(?:👤|👥|🌱|seed(?:er)?s?\\b)`, 'i');

export function parseSeeders(text: string): number | null {
  const [, thousands, whole] = SEEDERS_AFTER_MARK.exec(text) ?? SEEDERS_BEFORE_MARK.exec(text) ?? [];
  const seeders = thousands
    ? Math.round(Number(thousands.replace(',', '.')) * 1000)
    : Number(whole?.replace(/[,.]/g, ''));
  return Number.isFinite(seeders) ? seeders : null;
}

/** "[RD+]": a debrid service's initials with a mark. "[DD+]" and its like name formats. */
const CACHED_TAG = /\[(?!(?:DD|DDP|DV|HD|HDR)[^A-Z])[A-Z]{2,3}\s?[+✓✔✅]\]/i;
const CACHED_WORDS = /(?<![A-Z0-9])(?<!\b(?:NOT|NON|NO)(?: YET)?[\s-])(?:CACHED|INSTANT)(?![A-Z0-9]| ?:? ?[❌✖✗✘])/;
/** "Cached: No", "cached=false". In "Cached - No Country" the film's name follows. */
const DENIED =
  /(?:cached|instant)\b["\])]*[^\S\n]*(?:[:=：]|[-–—](?![^\S\n]*no[^\S\n]+\p{L}))[^\S\n]*(?:no|false)\b/giu;

/** Whether a debrid service has the file already, so that it starts at once. */
export const parseCached = (text: string): boolean =>
  text.includes('⚡') || CACHED_TAG.test(text) || CACHED_WORDS.test(normalizeText(text.replace(DENIED, '')));
