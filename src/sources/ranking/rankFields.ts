import {
  type AudioFormat,
  type ChannelLayout,
  type HdrFormat,
  joinTexts,
  normalizeText,
  parseAudio,
  parseCached,
  parseChannels,
  parseCodec,
  parseHdrFormat,
  parseJunkLabel,
  parseResolution,
  parseSeeders,
  parseSizeMb,
  parseSource,
  type ReleaseSource,
  type Resolution,
  type VideoCodec,
} from '#/addons/streams/releaseTokens';
import { clamp } from '#/core/values/numbers';

/** Stream properties, parsed from its texts, that determine its position in the list. */
export interface RankFields {
  resolution: Resolution;
  source: ReleaseSource;
  codec: VideoCodec;
  audio: AudioFormat;
  channels: ChannelLayout;
  hdr: HdrFormat;
  isJunk: boolean;
  sizeMb: number | null;
  seeders: number | null;
  cached: boolean;
  bingeGroup: string | null;
  name: string;
}

type DeviceHdr = 'DV_NATIVE' | 'HDR10_ONLY' | 'SDR_ONLY';

interface RankContext {
  deviceHdr: DeviceHdr;
  /** Release group of the stream that was last played for this title. */
  activeBingeGroup: string | null;
  preferredAudioLanguage?: string;
}

const APP_DEVICE_HDR_CAPABILITY: DeviceHdr = 'HDR10_ONLY';
export const DEFAULT_RANK_CONTEXT: RankContext = { deviceHdr: APP_DEVICE_HDR_CAPABILITY, activeBingeGroup: null };

interface RankTexts {
  name?: string;
  description?: string;
  bingeGroup?: string | null;
}

export function parseRankFields({ name = '', description, bingeGroup = null }: RankTexts): RankFields {
  const raw = joinTexts(name, description, bingeGroup?.replaceAll('|', ' '));
  const text = normalizeText(raw);
  return {
    resolution: parseResolution(normalizeText(name), text),
    source: parseSource(text),
    codec: parseCodec(text),
    audio: parseAudio(text),
    channels: parseChannels(text),
    hdr: parseHdrFormat(text),
    isJunk: parseJunkLabel(text) !== undefined,
    sizeMb: parseSizeMb(raw),
    seeders: parseSeeders(raw),
    cached: parseCached(raw),
    bingeGroup,
    name,
  };
}

/** Scores values by their position in `order`, best first. Values that aren't listed, such as "unknown", score 0. */
function scoresOf<Value>(...order: Value[]): (value: Value) => number {
  const scores = new Map(order.map((value, index) => [value, order.length - index]));
  return (value) => scores.get(value) ?? 0;
}

export const resolutionScore = scoresOf<Resolution>('2160p', '1440p', '1080p', '720p', '576p', '480p');
const sourceScore = scoresOf<ReleaseSource>('Remux', 'BluRay', 'WEB-DL', 'WEBRip', 'HDRip', 'BDRip', 'DVDRip', 'HDTV');
const codecScore = scoresOf<VideoCodec>('HEVC', 'AV1', 'AVC', 'XviD', 'DivX');
const audioScore = scoresOf<AudioFormat>(
  ...(['Atmos', 'DTS:X', 'TrueHD', 'DTS-HD MA', 'DTS-HD', 'DD+', 'FLAC', 'DTS', 'AC3', 'AAC', 'Opus'] as const),
);
const channelsScore = scoresOf<ChannelLayout>('7.1', '6.1', '5.1', '2.0');

const HDR_SCORES: Record<HdrFormat | 'DV_ONLY_WEB', Record<DeviceHdr, number>> = {
  HDR_DV: { DV_NATIVE: 400, HDR10_ONLY: 150, SDR_ONLY: 0 },
  DV_ONLY_WEB: { DV_NATIVE: 400, HDR10_ONLY: -400, SDR_ONLY: -200 },
  DV_ONLY: { DV_NATIVE: 400, HDR10_ONLY: -150, SDR_ONLY: -150 },
  HDR10_PLUS: { DV_NATIVE: 250, HDR10_ONLY: 250, SDR_ONLY: 0 },
  HDR10: { DV_NATIVE: 200, HDR10_ONLY: 200, SDR_ONLY: 0 },
  HLG: { DV_NATIVE: 120, HDR10_ONLY: 120, SDR_ONLY: 0 },
  SDR: { DV_NATIVE: 0, HDR10_ONLY: 0, SDR_ONLY: 0 },
};

/**
 * Returns the score of an HDR format. If a release names only Dolby Vision, its source matters: from a disc, it always
 * includes an HDR10 layer. From the web, it has none, and devices without Dolby Vision show wrong colours.
 */
function hdrAdjustment(hdr: HdrFormat, source: ReleaseSource, device: DeviceHdr): number {
  if (hdr === 'DV_ONLY' && (source === 'Remux' || source === 'BluRay')) return HDR_SCORES.HDR_DV[device];
  if (hdr === 'DV_ONLY' && (source === 'WEB-DL' || source === 'WEBRip')) return HDR_SCORES.DV_ONLY_WEB[device];
  return HDR_SCORES[hdr][device];
}

// Logarithmic, so that small differences in seeders or size don't matter.
export const seederScale = (seeders: number | null) => (seeders ? Math.round(4 * Math.log10(1 + seeders)) : 0);
const sizeBand = (mb: number | null) => (mb ? Math.round(Math.log2(clamp(mb, 50, 204_800))) : -1);

const trueFirst = (a: boolean, b: boolean) => Number(b) - Number(a);
const compareNames = new Intl.Collator().compare;

/** Negative when `a` goes first. */
export function compareRankFields(a: RankFields, b: RankFields, context = DEFAULT_RANK_CONTEXT): number {
  const { deviceHdr, activeBingeGroup: group } = context;
  return (
    trueFirst(!a.isJunk, !b.isJunk) ||
    resolutionScore(b.resolution) - resolutionScore(a.resolution) ||
    trueFirst(a.cached, b.cached) ||
    sourceScore(b.source) - sourceScore(a.source) ||
    hdrAdjustment(b.hdr, b.source, deviceHdr) - hdrAdjustment(a.hdr, a.source, deviceHdr) ||
    codecScore(b.codec) - codecScore(a.codec) ||
    audioScore(b.audio) - audioScore(a.audio) ||
    channelsScore(b.channels) - channelsScore(a.channels) ||
    (group ? trueFirst(a.bingeGroup === group, b.bingeGroup === group) : 0) ||
    seederScale(b.seeders) - seederScale(a.seeders) ||
    sizeBand(b.sizeMb) - sizeBand(a.sizeMb) ||
    compareNames(a.name, b.name)
  );
}

export interface PartyCandidate {
  /** Whether the stream is the host's file. */
  matched: boolean;
  rank: RankFields;
}

/** A party waits for its slowest member, so a cached stream, which starts at once, beats a sharper one. */
export const compareWatchPartyCandidates = (a: PartyCandidate, b: PartyCandidate, context?: RankContext): number =>
  trueFirst(a.matched, b.matched) ||
  trueFirst(!a.rank.isJunk, !b.rank.isJunk) ||
  trueFirst(a.rank.cached, b.rank.cached) ||
  compareRankFields(a.rank, b.rank, context);
