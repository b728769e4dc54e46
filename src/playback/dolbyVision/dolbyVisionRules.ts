/** Values of `VideoRangeType` that play without a Dolby Vision decoder. `DOVIWith*` videos play as their base layer. */
const RANGES_WITHOUT_DV = [
  'SDR',
  'HDR10',
  'HLG',
  'HDR10Plus',
  'DOVIWithHDR10',
  'DOVIWithHLG',
  'DOVIWithSDR',
  'DOVIWithEL',
  'DOVIWithHDR10Plus',
  'DOVIWithELHDR10Plus',
];

/** A stream of a file, as the media server's API describes it. */
interface ServerStream {
  Type?: string | null;
  VideoRangeType?: string | null;
  ExtendedVideoSubType?: string | null;
  DvProfile?: number | null;
}

export const decodesDolbyVision = (decoders: readonly { mime: string }[]): boolean =>
  decoders.some(({ mime }) => mime === 'video/dolby-vision');

/** Part of the device profile for media servers: which HEVC video they may send without transcoding. */
export const hevcRangeCondition = (dolbyVision: boolean) =>
  ({
    Condition: 'EqualsAny',
    Property: 'VideoRangeType',
    Value: [...RANGES_WITHOUT_DV, ...(dolbyVision ? ['DOVI'] : [])].join('|'),
    IsRequired: false,
  }) as const;

/** True for profile 5 without a Dolby Vision decoder: it has no base layer, so it would play in wrong colours. */
export function needsDvConversion(streams: readonly ServerStream[], dolbyVision: boolean): boolean {
  const video = streams.find(({ Type }) => Type === 'Video');
  if (dolbyVision || !video) return false;
  return video.VideoRangeType === 'DOVI' || video.ExtendedVideoSubType === 'DoviProfile50' || video.DvProfile === 5;
}
