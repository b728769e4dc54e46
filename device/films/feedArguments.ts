import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { TEXT_CODECS } from './contents';
import type { TimedInput } from './input';
import { FEED_SHIFT_S, type FeedRequest, type FilmContents, type FilmText, hasSeparateText } from './wire';

const SAMPLE_RATE = 48_000;
/** The `async` option of `aresample` fills gaps longer than this. */
const FILLED_GAP_S = 0.1;
const MAX_HEIGHT = 1080;
/** Lower than `MAX_HEIGHT`, since tone mapping is slow, and the conversion must keep up with playback. */
const MAX_TONE_MAPPED_HEIGHT = 720;
/** Converts HDR to SDR. */
const TO_STANDARD_RANGE =
  'zscale=t=linear:npl=100,format=gbrpf32le,zscale=p=bt709,tonemap=hable:desat=0,zscale=t=bt709:m=bt709:r=tv';
const HIGH_RANGE = new Set(['smpte2084', 'arib-std-b67']);

/** Differences between versions and builds of ffmpeg. */
export interface FfmpegFeatures {
  canToneMap: boolean;
  /** ffmpeg 5.1 has renamed this option, and ffmpeg 9 no longer accepts the old name. */
  frameRateOption: '-vsync' | '-fps_mode';
}

const features = new Map<string, Promise<FfmpegFeatures>>();

async function readFeatures(ffmpeg: string): Promise<FfmpegFeatures> {
  const list = (...args: string[]) =>
    promisify(execFile)(ffmpeg, ['-hide_banner', ...args], { windowsHide: true }).then(
      ({ stdout }) => stdout,
      () => '',
    );
  const [filters, options] = await Promise.all([list('-filters'), list('-h', 'long')]);
  return {
    canToneMap: / zscale .*/.test(filters) && / tonemap /.test(filters),
    frameRateOption: /^-fps_mode/m.test(options) ? '-fps_mode' : '-vsync',
  };
}

export function featuresOf(ffmpeg: string): Promise<FfmpegFeatures> {
  const known = features.get(ffmpeg) ?? readFeatures(ffmpeg);
  features.set(ffmpeg, known);
  return known;
}

function videoArguments(
  request: FeedRequest,
  contents: FilmContents,
  { canToneMap, frameRateOption }: FfmpegFeatures,
  trimAt: number,
): string[] {
  const { video: plan, burn, burnDelayMs = 0, isHalved = false } = request;
  const video = contents.video.find(({ stream }) => stream === plan?.stream);
  if (!plan || !video) return [];
  if (!plan.convert)
    return ['-map', `0:${plan.stream}`, '-c:v', 'copy', ...(video.codec === 'hevc' ? ['-tag:v', 'hvc1'] : [])];
  const toneMap = canToneMap && HIGH_RANGE.has(video.transfer ?? '');
  const height = toneMap ? MAX_TONE_MAPPED_HEIGHT : MAX_HEIGHT;
  const steps = [
    ...(trimAt > 0 ? [`trim=start=${trimAt.toFixed(3)}`] : []),
    // Deinterlaces video from tapes and DVDs. Progressive frames stay unchanged.
    'yadif=deint=interlaced',
    // The encoder needs even dimensions.
    `scale=-2:'2*trunc(min(${height},ih)/${isHalved ? 4 : 2})'`,
  ];
  if (toneMap) steps.push(TO_STANDARD_RANGE);
  steps.push('format=yuv420p');
  const drawn = contents.text.some(({ stream, isBitmap }) => stream === burn && isBitmap);
  const picture = drawn
    ? [
        '-filter_complex',
        `[0:${burn}]setpts=PTS+${burnDelayMs / 1000}/TB[sub];[sub][0:${plan.stream}]scale2ref[s][v];[v][s]overlay=eof_action=pass,${steps.join(',')}[out]`,
        '-map',
        '[out]',
      ]
    : ['-map', `0:${plan.stream}`, '-vf', steps.join(',')];
  // The stream doesn't leave the computer, so speed matters more than size.
  const quality = ['-preset', 'superfast', '-crf', '20', '-maxrate', '25M', '-bufsize', '25M', '-profile:v', 'high'];
  // At a constant frame rate, ffmpeg would fill the time before the first frame with copies of it.
  return [...picture, frameRateOption, 'vfr', '-c:v', 'libx264', ...quality, '-g', '48', '-tune', 'zerolatency'];
}

/**
 * Adds silence before sound that begins later than `start`: moves its first frame there, muted, and `aresample` fills
 * the gap. `begin` is approximate. `first_pts` would add the silence again whenever the channel layout changes, since
 * ffmpeg then recreates the filters.
 */
function silenceBefore(begin: number, start: number): string[] {
  const at = (seconds: number) => seconds.toFixed(3);
  const isLate = `eq(N,0)*between(T,${at(start + FILLED_GAP_S)},${at(begin + FILLED_GAP_S)})`;
  return [
    // In HLS, the first two AAC frames may have the same timestamp. The second one gets its own before the first moves.
    'aresample=async=1',
    `asetpts='if(${isLate},${at(start)}/TB,PTS)'`,
    `volume=0:enable='lt(t,${at(start + 0.01)})'`,
  ];
}

function audioArguments({ audio: plan, start }: FeedRequest, contents: FilmContents, zero: number): string[] {
  const audio = contents.audio.find(({ stream }) => stream === plan?.stream);
  if (!plan || !audio) return [];
  const map = ['-map', `0:${plan.stream}`];
  if (plan.convert) {
    const { start: begin = 0 } = plan;
    const steps = [
      `aformat=sample_rates=${SAMPLE_RATE}`,
      ...(begin > start ? silenceBefore(begin - zero, start - zero) : []),
      // Fills gaps with silence, since browsers stall at them.
      'aresample=async=1',
      // Browsers decode more than two AAC channels only in a standard layout.
      'aformat=channel_layouts=mono|stereo|5.1',
    ];
    return [...map, '-c:a', 'aac', '-b:a', audio.channels > 2 ? '448k' : '192k', '-af', steps.join(',')];
  }
  return [...map, '-c:a', 'copy', ...(audio.codec === 'aac' ? ['-bsf:a', 'aac_adtstoasc'] : [])];
}

/**
 * Text tracks that are sent with the video, each through its own pipe. None while a subtitle is burned in: ffmpeg would
 * hold back the video until the next cue.
 */
export function textStreams({ burn }: FeedRequest, contents: FilmContents): FilmText[] {
  if (burn !== undefined || hasSeparateText(contents)) return [];
  return contents.text.filter(({ isBitmap, codec }) => !isBitmap && TEXT_CODECS.has(codec));
}

/** Outputs a text track as ASS, flushed after every line. */
export function textArguments({ stream, codec }: FilmText, pipe: number): string[] {
  const isAss = codec === 'ass' || codec === 'ssa';
  return [
    ...['-map', `0:${stream}`, '-c:s', isAss ? 'copy' : 'ass', '-ignore_readorder', '1', '-flush_packets', '1'],
    ...['-f', 'ass', `pipe:${pipe}`],
  ];
}

export const KEY_FRAME_PIPE = 3;
export const PICTURE_PIPE = 4;
export const FIRST_TEXT_PIPE = 5;

/**
 * Additional ffmpeg outputs of one frame each, to check a feed's beginning before sending it. `firstPicture` is only
 * used for copied video, and `cleanPicture` only for converted video, so they can share a pipe.
 */
const CHECKS = {
  /** Timestamps of the first key frame, where copied video begins. */
  keyFrame: ['copy', '-f', 'framecrc', `pipe:${KEY_FRAME_PIPE}`],
  /** The first key frame of an H.264 stream. */
  firstPicture: ['copy', '-f', 'h264', `pipe:${PICTURE_PIPE}`],
  /**
   * Timestamps of the first decoded frame. With intra refresh (see `onFirstPicture`), it follows seconds after the key
   * frame. Uses one thread, since with several the encoder would hold the frame back until the film's end.
   */
  cleanPicture: ['rawvideo', '-threads', '1', '-enc_time_base', '1/1000', '-f', 'framecrc', `pipe:${PICTURE_PIPE}`],
};

export type FeedCheck = keyof typeof CHECKS;

function checkArguments(stream: number, check: FeedCheck): string[] {
  return [
    ...['-map', `0:${stream}`, '-frames:v', '1', '-avoid_negative_ts', 'disabled', '-flush_packets', '1'],
    ...['-c:v', ...CHECKS[check]],
  ];
}

export function feedArguments(
  input: TimedInput,
  request: FeedRequest,
  contents: FilmContents,
  ffmpegFeatures: FfmpegFeatures,
  checks: ReadonlySet<FeedCheck>,
): string[] {
  const text = textStreams(request, contents).flatMap((track, index) => textArguments(track, FIRST_TEXT_PIPE + index));
  return [
    ...input.arguments,
    // Short outputs come first, since ffmpeg doesn't notice the end of one that follows a longer output.
    ...[...checks].flatMap((check) => (request.video ? checkArguments(request.video.stream, check) : [])),
    ...videoArguments(request, contents, ffmpegFeatures, request.start - input.zero),
    ...audioArguments(request, contents, input.zero),
    ...['-map_chapters', '-1', '-map_metadata', '-1', '-max_muxing_queue_size', '4096'],
    // Cues in a legacy encoding can't be decoded. If video and audio are copied, ffmpeg decodes nothing but cues, and
    // without this option it would exit with an error.
    ...['-max_error_rate', '1'],
    // Allows codecs that older ffmpeg versions treat as experimental in MP4, such as lossless audio.
    ...['-strict', '-2'],
    ...['-movflags', 'frag_discont+delay_moov+default_base_moof', '-frag_duration', '400000', '-use_editlist', '0'],
    ...[
      '-avoid_negative_ts',
      'disabled',
      '-output_ts_offset',
      (FEED_SHIFT_S + input.zero).toFixed(3),
      '-flush_packets',
      '1',
    ],
    ...['-f', 'mp4', 'pipe:1'],
    ...text,
  ];
}
