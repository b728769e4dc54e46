import type { AddonStream } from '../addonTypes';

// Add-ons describe streams only in free text. Each function here parses one property from it.

const SEPARATORS = /[[\]()<>{}【】〔〕「」『』｛｝《》（）、，。：；！？·・／｜]/g;
const INVISIBLE = /\u200b|\u200c|\u200d|\ufeff/g;

/** "GB", "GiB", "ГБ" and the French "Go". "Go" needs a decimal number before it, since "Ready 2 Go" isn't a size. */
const UNIT = '(?:[TGMK]i?b|[ТГМК]и?б|(?<=\\d[.,]\\d+\\s*)[GM]o|(?<=\\d{3}\\s*)Mo)';
const UNIT_END = '(?![a-zа-яё\\d_])';
// The lookbehind makes a match start at a number's first digit. Without it, long runs of digits take quadratic time.
const AMOUNT = `(?<!\\d)(\\d{1,3}(?:(?:,\\d{3})+\\.|(?:\\.\\d{3})+,)\\d+|\\d+(?:[.,]\\d+)?)\\s*(${UNIT})`;
const EVERY_SIZE = new RegExp(`${AMOUNT}${UNIT_END}(?!/[sс])`, 'gi');
/** Removed so that "5.1 MB/s" and "7.1 Mbps" aren't read as audio channels. */
const EVERY_SIZE_OR_SPEED = new RegExp(`${AMOUNT}(?:ps|it|ит)?${UNIT_END}`, 'gi');

/**
 * Numbers of seeders, likes and votes, and ratings. Removed so that "3.4K" isn't read as 4K, "2160 seeds" as a
 * resolution and "7.1/10" as audio channels.
 */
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

/** Also converts the text to upper case and single spaces. */
export const withoutCounts = (text: string): string =>
  text.toUpperCase().replace(/\s+/g, ' ').replace(EVERY_COUNT, ' ').trim();

/** The text as the patterns below expect it: upper case, single spaces, and no brackets, sizes, speeds or counts. */
export const normalizeText = (text: string): string =>
  withoutCounts(text.replace(SEPARATORS, ' ').replace(INVISIBLE, '').replace(EVERY_SIZE_OR_SPEED, ' '));

export const joinTexts = (...texts: (string | null | undefined)[]): string => texts.filter(Boolean).join('\n');

const GAP = '[^\\p{L}\\p{N}\\n]';
/** What may precede the film's name in a line: a site, a group in brackets, a year, an episode number or symbols. */
const BEFORE_NAME = `(?:www\\.\\S+\\s)?(?:\\[[^\\]\\n]*\\]|(?:\\d{4}|s\\d+${GAP}?e\\d+|\\d+x\\d+)(?=${GAP})|(?![[👤👥🌱💾📦])${GAP})*`;
/** What follows a number if it is a count or size. In "9 seeds", the number isn't the name of the film "9". */
const AFTER_COUNT = `[\\d.,]* *(?:${UNIT}|seed|peer|👤|👥|🌱)`;

/**
 * Removes the film's name at the start of lines: "The Italian Clockmaker" doesn't mean that the audio is Italian.
 * Elsewhere, the name may be part of another term, such as "Ray" in "Blu-Ray".
 */
function withoutName(text: string, filmName: string): string {
  const words = filmName.match(/[\p{L}\p{N}]+/gu);
  if (!words) return text;
  const name = words.join(`${GAP}*`);
  return text.replace(new RegExp(`^(${BEFORE_NAME})${name}(?![\\p{L}\\p{N}]|${AFTER_COUNT})`, 'gimu'), '$1');
}

/** Part of a regular expression. */
export const VIDEO_ENDING = '\\.(?:mkv|mp4|m4v|avi|mov|webm|ts|m2ts|wmv|flv|mpg|mpeg)';

/** A line up to a video file's extension. Slashes in it separate folders; in other lines also languages or qualities. */
const FILE_PATH = new RegExp(`^.*${VIDEO_ENDING}\\b`, 'gim');

/** Removes the names of the film or episode that the stream was found for, also from each folder and file of a path. */
export function withoutTitleNames(text: string | undefined, { foundFor = [] }: Pick<AddonStream, 'foundFor'>): string {
  const withoutNames = (part: string) => foundFor.reduce(withoutName, part);
  return withoutNames(text ?? '').replace(FILE_PATH, (path) => path.replace(/(?<=\/)[^/]+/g, withoutNames));
}

/** A hyphen matches any separator or none: "WEB-DL" also matches "WEBDL" and "WEB.DL". */
const anyOf = (names: string[]) =>
  names.map((name) => name.replaceAll('+', '\\+').replaceAll('-', '[ .:_-]?')).join('|');

/** Matches any of `names` as a whole word. */
const tokens = (...names: string[]) => new RegExp(`(?<![A-Z0-9])(?:${anyOf(names)})(?![A-Z0-9])`);

/** Like `tokens`, but a channel layout may follow the name directly, as in "DDP5.1" or "DDP5 1". */
const audioTokens = (...names: string[]) =>
  new RegExp(`(?<![A-Z0-9])(?:${anyOf(names)})[.\\s-]?(?:\\d[. ]\\d)?(?![A-Z0-9])`);

type Table<Value> = readonly (readonly [Value, RegExp])[];

const firstHit = <Value>(table: Table<Value>, text: string): Value | undefined =>
  table.find(([, pattern]) => pattern.test(text))?.[0];

/** Matches "1080p" and "1080i", also with a frame rate, as in "1080p50". */
const lines = (height: number) => `${height}[PI](?:\\d\\d)?`;
/** Matches sizes such as "3840x1600" by their width, since the height is lower if black bars were cropped. */
const across = (width: number) => `${width} ?[X×] ?\\d{3,4}`;

const RESOLUTIONS = [
  ['2160p', tokens(lines(2160), across(3840), '2160')],
  ['1440p', tokens(lines(1440), across(2560))],
  ['1080p', tokens(lines(1080), across(1920))],
  ['720p', tokens(lines(720), across(1280))],
  ['576p', tokens(lines(576))],
  ['480p', tokens(lines(480))],
  // Words come last, since "1080p" may stand beside "4K Remastered" or the name of a disc that was ripped.
  ['2160p', tokens('4K', 'UHD-BLU-RAY')],
  ['1440p', tokens('QHD', 'WQHD')],
  ['1080p', tokens('FHD', 'FULL-HD')],
] as const;

const UHD = tokens('UHD');

/** Too vague to be trusted outside the stream's name. */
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
  // Many releases of series only say "WEB". Last, since the word may also occur outside the release's name.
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

/** Longer names come first, since "DTS-HD" also contains "DTS", and "DD+" contains "DD". */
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

/** Matches a channel layout such as "5.1". "5 1" only counts right after a format's name. */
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
  ['Screener', tokens('SCREENER', 'SCR', 'DVD-SCREENER', 'DVD-SCR', 'BD-SCR', 'WEB-SCR', 'HD-SCR')],
  ['Workprint', tokens('WORKPRINT')],
  ['CAM', tokens('CAM', 'CAM-RIP', 'HDCAM', 'HDCAM-RIP', 'HQCAM', 'PRE-DVD', 'PRE-DVD-RIP', 'PDVD', 'PDVD-RIP')],
  ['TS', tokens('TS', 'TS-RIP', 'HDTS', 'HDTS-RIP', 'HQTS', 'HD-TC', 'TELESYNC', 'TELESYNCH', 'TELECINE')],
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
/** The kind of cinema recording or unfinished copy. Undefined for proper releases. */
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

// The functions below take the add-on's original text, without `normalizeText`.

/** Words before and after the size of a whole season or pack. */
const BEFORE_PACK = /\b(?:pack|season|total)(?:\s+size)?[\s:]*$/i;
const AFTER_PACK = /^[\s(]*(?:pack|total)\b/i;

const CYRILLIC_UNITS: Record<string, string> = { Т: 'T', Г: 'G', М: 'M', К: 'K' };

/** Finds the first size in the text, preferably not that of a pack. "1,5 Go" becomes "1.5" and "GB". */
export function findSize(text: string): { amount: string; unit: string } | undefined {
  const sizes = [...text.matchAll(EVERY_SIZE)];
  const ofFile = sizes.find(
    ({ index, 0: size }) =>
      !BEFORE_PACK.test(text.slice(0, index)) && !AFTER_PACK.test(text.slice(index + size.length)),
  );
  const [, amount, unit] = ofFile ?? sizes[0] ?? [];
  if (!amount || !unit) return undefined;
  const letter = unit.charAt(0).toUpperCase();
  return {
    // If there are several separators, the last one is the decimal point.
    amount: amount.replace(/[.,](?=.*[.,])/g, '').replace(',', '.'),
    unit: `${CYRILLIC_UNITS[letter] ?? letter}B`,
  };
}

const MIB_PER_UNIT: Record<string, number> = { TB: 1024 ** 2, GB: 1024, MB: 1, KB: 1 / 1024 };

export function parseSizeMb(text: string): number | null {
  const size = findSize(text);
  const mb = size ? Number(size.amount) * MIB_PER_UNIT[size.unit]! : Number.NaN;
  return Number.isFinite(mb) ? mb : null;
}

/** Matches numbers such as "1,204", "1204" and "1.2k". */
const COUNT = '(?:(\\d+(?:[.,]\\d+)?)k(?![a-z\\d])|(\\d{1,3}(?:[,.]\\d{3})+(?!\\d)|\\d+))';
/**
 * Matches the number after "seeds", unless the one before is the count, as in "12 seeds 9 peers" and "12 seeds 4K". A
 * year before "seeds" isn't a count, as in "2022 seeds 12".
 */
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

/** A debrid service's initials with a mark, such as "[RD+]". Formats such as "[DD+]" are excluded. */
const CACHED_TAG = /\[(?!(?:DD|DDP|DV|HD|HDR)[^A-Z])[A-Z]{2,3}\s?[+✓✔✅]\]/i;
const CACHED_WORDS = /(?<![A-Z0-9])(?<!\b(?:NOT|NON|NO)(?: YET)?[\s-])(?:CACHED|INSTANT)(?![A-Z0-9]| ?:? ?[❌✖✗✘])/;
/** Matches "Cached: No" and "cached=false", but not "Cached - No Country", where a film's name follows. */
const DENIED =
  /(?:cached|instant)\b["\])]*[^\S\n]*(?:[:=：]|[-–—](?![^\S\n]*no[^\S\n]+\p{L}))[^\S\n]*(?:no|false)\b/giu;

/** Whether a debrid service has the file already, so that it starts at once. */
export const parseCached = (text: string): boolean =>
  text.includes('⚡') || CACHED_TAG.test(text) || CACHED_WORDS.test(normalizeText(text.replace(DENIED, '')));
