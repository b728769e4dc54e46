/** Every range that a device without a Dolby Vision decoder can show: those with it fall back on their base layer. */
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

/** A stream of a media server's file, in the server's own words. */
interface ServerStream {
  Type?: string | null | undefined;
  VideoRangeType?: string | null | undefined;
  ExtendedVideoSubType?: string | null | undefined;
  DvProfile?: number | null | undefined;
}

export const decodesDolbyVision = (decoders: readonly { mime: string }[]): boolean =>
  decoders.some(({ mime }) => mime === 'video/dolby-vision');

/** For the device profile that a media server is sent: which HEVC it may hand over as it is. */
export const hevcRangeCondition = (dolbyVision: boolean) =>
  ({
    Condition: 'EqualsAny',
    Property: 'VideoRangeType',
    Value: [...RANGES_WITHOUT_DV, ...(dolbyVision ? ['DOVI'] : [])].join('|'),
    IsRequired: false,
  }) as const;

/** Profile 5 has no base layer to fall back on, and comes out green and purple without its decoder. */
export function needsDvConversion(streams: readonly ServerStream[], dolbyVision: boolean): boolean {
  const video = streams.find(({ Type }) => Type === 'Video');
  if (dolbyVision || !video) return false;
  return video.VideoRangeType === 'DOVI' || video.ExtendedVideoSubType === 'DoviProfile50' || video.DvProfile === 5;
}
