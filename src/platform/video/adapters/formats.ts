import {
  bestVideo,
  type FeedRequest,
  type FilmAudio,
  type FilmContents,
  type FilmVideo,
} from '../../../../device/films/wire';

/** Whether the browser can decode a type such as `video/mp4; codecs="avc1.640028"`. */
export type CanDecode = (type: string) => boolean;

export const browserDecodes: CanDecode = (type) =>
  MediaSource.isTypeSupported(type) || document.createElement('video').canPlayType(type) !== '';

const hex = (value: number) => value.toString(16).padStart(2, '0');
const decimal = (value: number) => String(value).padStart(2, '0');

const AVC_PROFILES: Record<string, number> = {
  Baseline: 66,
  'Constrained Baseline': 66,
  Main: 77,
  High: 100,
  'High 10': 110,
  'High 4:2:2': 122,
  'High 4:4:4 Predictive': 244,
};

function bitDepth(pixelFormat = ''): number {
  return Number(/p(10|12)/.exec(pixelFormat)?.[1] ?? 8);
}

/** Codec string of a video format in an MP4, or null if an MP4 can't contain it. */
function videoFormat({ codec, profile = '', level = 0, pixelFormat }: FilmVideo): string | null {
  switch (codec) {
    case 'h264':
      return `avc1.${hex(AVC_PROFILES[profile] ?? 100)}00${hex(level > 0 ? level : 40)}`;
    case 'hevc':
      return `hvc1.${profile === 'Main 10' ? '2.4' : '1.6'}.L${level > 0 ? level : 120}.B0`;
    case 'vp9':
      return `vp09.${decimal(Number(/\d/.exec(profile)?.[0] ?? 0))}.41.${decimal(bitDepth(pixelFormat))}`;
    case 'av1':
      return `av01.${profile === 'High' ? 1 : 0}.${decimal(Math.max(0, level))}M.${decimal(bitDepth(pixelFormat))}`;
    default:
      return null;
  }
}

/** Codec string of a sound format in an MP4, or null. MP3 has none, since Firefox only claims to play it in an MP4. */
function audioFormat({ codec, profile = '' }: FilmAudio): string | null {
  switch (codec) {
    case 'aac':
      return profile.startsWith('HE-AACv2') ? 'mp4a.40.29' : profile.startsWith('HE') ? 'mp4a.40.5' : 'mp4a.40.2';
    case 'ac3':
      return 'ac-3';
    case 'eac3':
      return 'ec-3';
    case 'opus':
    case 'flac':
      return codec;
    default:
      return null;
  }
}

/** Channel layouts that AAC identifies by a number. Browsers can't decode any other with more than two channels. */
const NUMBERED_LAYOUTS = new Set(['3.0', '4.0', '5.0', '5.1', '7.1(wide)']);

/** Sound that starts later than this is converted, with silence before it. */
export const LATE_SOUND_S = 0.9;

/** Codec string of sound that a feed can copy unchanged, or null. */
function fedAudio(audio: FilmAudio, canDecode: CanDecode): string | null {
  if ((audio.start ?? 0) > LATE_SOUND_S) return null;
  if (audio.codec === 'aac' && audio.channels > 2 && !NUMBERED_LAYOUTS.has(audio.layout ?? '')) return null;
  return named('audio', audioFormat(audio), canDecode);
}

const CONVERTED_VIDEO = 'avc1.640028';
const CONVERTED_AUDIO = 'mp4a.40.2';

function named(kind: 'video' | 'audio', format: string | null, canDecode: CanDecode): string | null {
  return format && canDecode(`${kind}/mp4; codecs="${format}"`) ? format : null;
}

/** Dolby Vision without a compatible base layer. Decoded as ordinary video, its colours are wrong. */
export const isDolbyVisionOnly = (video: FilmVideo) => video.dolbyVisionProfile === 5;

export const canPlayVideo = (video: FilmVideo, canDecode: CanDecode) =>
  !isDolbyVisionOnly(video) &&
  (named('video', videoFormat(video), canDecode) !== null ||
    (video.codec === 'vp8' && canDecode('video/webm; codecs="vp8"')));

/** Whether the browser can decode the sound, in an MP4 or in another container. */
export const canPlayAudio = (audio: FilmAudio, canDecode: CanDecode) =>
  named('audio', audioFormat(audio), canDecode) !== null ||
  (audio.codec === 'mp3' && canDecode('audio/mpeg')) ||
  (audio.codec === 'vorbis' && canDecode('audio/webm; codecs="vorbis"')) ||
  /^pcm_(u8|s16[lb]e|s24[lb]e|s32le|f32le|alaw|mulaw)$/.test(audio.codec);

/** A delay at the start that nobody notices. */
const UNNOTICED_S = 0.3;

/**
 * Whether the timestamps start above 0. The browser's `currentTime` is then unreliable: for some containers it starts
 * at the first timestamp, for others at 0.
 */
export const hasTimestampOffset = ({ firstTime = 0 }: FilmContents) => firstTime >= UNNOTICED_S;

/** Firefox reads a whole Matroska file with AAC sound before it shows anything. */
const readsAllFirst = ({ container }: FilmContents, sound: FilmAudio | undefined) =>
  'mozHasAudio' in HTMLVideoElement.prototype && container.includes('matroska') && sound?.codec === 'aac';

/**
 * Whether the browser by itself plays the audio track at `audioIndex`, on a clock that starts at 0. Browsers choose the
 * first track in some containers and the default track in others, so both have to be the same.
 */
export function canPlayNatively(contents: FilmContents, audioIndex: number): boolean {
  const { audio, duration } = contents;
  const isOwnChoice = audioIndex <= 0 && audio.findIndex((track) => track.isDefault) <= 0;
  const isReadInTime = !readsAllFirst(contents, audio[Math.max(0, audioIndex)]);
  return isOwnChoice && duration !== undefined && !hasTimestampOffset(contents) && isReadInTime;
}

export interface FeedPlan {
  request: Omit<FeedRequest, 'start'>;
  /** MIME type of the feed's media. */
  type: string;
}

/**
 * These containers store when a frame is decoded, but not when it is shown. Copied frames would appear out of order, so
 * the video is converted.
 */
const WITHOUT_PICTURE_TIMES = /^(avi|asf|h264|hevc)$/;

/**
 * A broadcast may lose some seconds of its signal, or change the format of its sound. Chromium plays copied sound without
 * the gap, and from then on ahead of the picture. Converted sound has silence there.
 */
const mayLoseSound = ({ container, isLive = false }: FilmContents) => isLive || container === 'mpegts';

/**
 * Plans a feed that copies the streams that the browser can decode, and converts the others. The sound of a broadcast is
 * always converted.
 */
export function planFeed(
  contents: FilmContents,
  audio: FilmAudio | undefined,
  burn: number | undefined,
  canDecode: CanDecode,
): FeedPlan {
  const video = bestVideo(contents.video);
  const canKeep = burn === undefined && !WITHOUT_PICTURE_TIMES.test(contents.container);
  const keptVideo = video && canKeep ? named('video', videoFormat(video), canDecode) : null;
  const keptAudio = audio && !mayLoseSound(contents) ? fedAudio(audio, canDecode) : null;
  const formats = [...(video ? [keptVideo ?? CONVERTED_VIDEO] : []), ...(audio ? [keptAudio ?? CONVERTED_AUDIO] : [])];
  return {
    request: {
      video: video && { stream: video.stream, convert: keptVideo === null },
      audio: audio && { stream: audio.stream, convert: keptAudio === null, start: audio.start },
      burn,
    },
    type: `${video ? 'video' : 'audio'}/mp4; codecs="${formats.join(', ')}"`,
  };
}
