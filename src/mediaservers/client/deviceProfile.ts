import type { VideoDecoderInfo } from '#/platform/transfers/serverDiscovery';
import { hevcRangeCondition } from '#/playback/dolbyVision/dolbyVisionRules';

export const MAX_BITRATE = 200_000_000;

const CONTAINERS = 'mkv,mp4,m4v,mov,webm,avi,ts,m2ts,mts,mpg,mpeg,wmv,flv,3gp,ogv';
const AUDIO_CODECS = 'aac,mp3,mp2,ac3,eac3,dts,truehd,flac,alac,opus,vorbis,pcm_s16le,pcm_s24le';

const subtitles = (Method: string, formats: string) => formats.split(' ').map((Format) => ({ Format, Method }));

/** Tells a server which files it may send unconverted, and how to convert the others. */
export const DIRECT_PLAY_PROFILE = {
  Name: 'Kinzo',
  MaxStreamingBitrate: MAX_BITRATE,
  MaxStaticBitrate: MAX_BITRATE,
  DirectPlayProfiles: [{ Type: 'Video', Container: CONTAINERS }, { Type: 'Audio' }] as Record<string, string>[],
  TranscodingProfiles: [
    {
      Type: 'Video',
      Container: 'ts',
      Protocol: 'hls',
      Context: 'Streaming',
      VideoCodec: 'h264',
      AudioCodec: 'aac,ac3',
      MaxAudioChannels: '6',
      BreakOnNonKeyFrames: true,
    },
  ],
  ContainerProfiles: [],
  CodecProfiles: [] as { Type: string; Codec: string; Conditions: object[] }[],
  SubtitleProfiles: [
    ...subtitles('External', 'srt subrip ass ssa vtt webvtt'),
    ...subtitles('Embed', 'srt subrip ass ssa vtt pgs pgssub dvdsub dvbsub sub'),
    ...subtitles('Encode', 'pgs pgssub dvdsub dvbsub'),
  ],
};

export type DeviceProfile = typeof DIRECT_PLAY_PROFILE;

const CODECS = [
  { mime: 'video/avc', codec: 'h264', needsHardware: false },
  { mime: 'video/hevc', codec: 'hevc', needsHardware: true },
  { mime: 'video/x-vnd.on2.vp9', codec: 'vp9', needsHardware: true },
  { mime: 'video/av01', codec: 'av1', needsHardware: true },
  { mime: 'video/mp4v-es', codec: 'mpeg4', needsHardware: false },
  { mime: 'video/mpeg2', codec: 'mpeg2video', needsHardware: false },
  { mime: 'video/x-vnd.on2.vp8', codec: 'vp8', needsHardware: false },
];

const atMost = (Property: string, limit: number) =>
  limit > 0 ? [{ Condition: 'LessThanEqual', Property, Value: String(limit), IsRequired: false }] : [];

/** Returns the default profile if the list lacks H.264. Every device supports that, so the list must be incomplete. */
export function deviceProfileFromDecoders(decoders: readonly VideoDecoderInfo[], dolbyVision: boolean): DeviceProfile {
  const supported = CODECS.flatMap(({ mime, codec, needsHardware }) => {
    const decoder = decoders.find((one) => one.mime === mime);
    if (!decoder || (needsHardware && !decoder.hardware)) return [];
    const Conditions = [
      ...atMost('Width', decoder.maxWidth),
      ...atMost('Height', decoder.maxHeight),
      ...(codec === 'hevc' && !decoder.main10 ? atMost('VideoBitDepth', 8) : []),
      ...(codec === 'hevc' ? [hevcRangeCondition(dolbyVision)] : []),
    ];
    return { Type: 'Video', Codec: codec, Conditions };
  });
  const codecs = supported.map(({ Codec }) => Codec);
  if (!codecs.includes('h264')) return DIRECT_PLAY_PROFILE;
  return {
    ...DIRECT_PLAY_PROFILE,
    DirectPlayProfiles: [
      { Type: 'Video', Container: CONTAINERS, VideoCodec: codecs.join(','), AudioCodec: AUDIO_CODECS },
      { Type: 'Audio' },
    ],
    CodecProfiles: supported.filter(({ Conditions }) => Conditions.length > 0),
  };
}
