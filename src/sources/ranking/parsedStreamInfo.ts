import type { AddonStream } from '#/addons/addonTypes';
import {
  findSize,
  hasAtmos,
  hasDolbyVision,
  hasGenericHDR,
  hasHDR10,
  hasHDR10Plus,
  hasHLG,
  hasUHD,
  joinTexts,
  normalizeText,
  parseAudio,
  parseChannels,
  parseCodec,
  parseJunkLabel,
  parseResolution,
  parseSeeders,
  parseSource,
  type Resolution,
  withoutTitleNames,
} from '#/addons/streams/releaseTokens';
import { type SourceCardText, sourceCardLines } from './sourceCardText';
import { bytesInFields, memoizeByStream } from './streamOrdering';

export type ResolutionBadge = '4K' | '1080p' | '720p' | '480p';

export interface ParsedStreamInfo {
  resBadge: ResolutionBadge | null;
  hasDolbyVision: boolean;
  hasHDR10Plus: boolean;
  hasHDR10: boolean;
  hasHLG: boolean;
  hasAtmos: boolean;
  isHDR: boolean;
  videoCodec: string | null;
  audioCodec: string | null;
  audioChannels: string | null;
  /** Such as "CAM" for a low-quality recording, or "BluRay" for a proper release. Null if unknown or a remux. */
  source: string | null;
  isJunk: boolean;
  isRemux: boolean;
  fileSize: string | null;
  /** Empty if unknown. */
  seeds: string;
  addonName: string;
  addonLogo: string | null;
  cardText: SourceCardText;
}

const BADGES: Record<Resolution, ResolutionBadge | null> = {
  '2160p': '4K',
  '1440p': '1080p',
  '1080p': '1080p',
  '720p': '720p',
  '576p': '720p',
  '480p': '480p',
  unknown: null,
};

const unlessUnknown = (value: string) => (value === 'unknown' ? null : value);

function sizeText(bytes: number, text: string): string | null {
  const gb = bytes / 1024 ** 3;
  if (gb >= 1) return `${gb >= 100 ? Math.round(gb) : gb.toFixed(1)} GB`;
  if (bytes >= 1024 ** 2) return `${Math.round(bytes / 1024 ** 2)} MB`;
  if (bytes > 0) return `${Math.round(bytes / 1024)} KB`;
  const written = findSize(text);
  return written ? `${written.amount} ${written.unit}` : null;
}

/** Cached by stream object, not by URL, since two add-ons may describe the same file differently. */
export const getParsedStreamInfo = memoizeByStream((stream): ParsedStreamInfo => {
  const [name, title, description] = [stream.name, stream.title, stream.description].map((text) =>
    withoutTitleNames(text, stream),
  );
  const raw = joinTexts(name, title, description);
  const text = normalizeText(raw);
  const source = parseSource(text);
  const codec = parseCodec(text);
  const junk = parseJunkLabel(text);
  const release = source === 'Remux' ? null : source === 'BluRay' && hasUHD(text) ? 'UHD BD' : unlessUnknown(source);
  const hdrMarks = {
    hasDolbyVision: hasDolbyVision(text),
    hasHDR10Plus: hasHDR10Plus(text),
    hasHDR10: hasHDR10(text),
    hasHLG: hasHLG(text),
  };
  return {
    resBadge: BADGES[parseResolution(normalizeText(name || title || ''), text)],
    ...hdrMarks,
    hasAtmos: hasAtmos(text),
    isHDR: Object.values(hdrMarks).includes(true) || hasGenericHDR(text),
    videoCodec: codec === 'AVC' ? 'H.264' : unlessUnknown(codec),
    audioCodec: unlessUnknown(parseAudio(text)),
    audioChannels: unlessUnknown(parseChannels(text)),
    source: junk ?? release,
    isJunk: junk !== undefined,
    isRemux: source === 'Remux',
    fileSize: sizeText(bytesInFields(stream), raw),
    seeds: String(parseSeeders(raw) ?? ''),
    addonName: stream.addonName || 'Unknown',
    addonLogo: stream.addonLogo ?? null,
    cardText: sourceCardLines(stream),
  };
});

/** The text that custom badge rules are matched against. */
export const getStreamSearchText = ({ name, title, description, behaviorHints: hints }: AddonStream): string =>
  joinTexts(name, title, description, hints?.filename, hints?.bingeGroup?.replaceAll('|', ' '))
    .replace(/\s+/g, ' ')
    .trim();
