import { execFile } from 'node:child_process';
import { PassThrough, type Readable } from 'node:stream';
import { promisify } from 'node:util';
import { inputOptions, TEXT_CODECS } from './contents';
import type { Film } from './film';
import {
  FEED_FRAME,
  FEED_SHIFT_S,
  type FeedMessage,
  type FeedRequest,
  type FilmContents,
  type FilmText,
  hasTextApart,
} from './wire';

const MAX_HEIGHT = 1080;
/** Bringing down a high range of brightness costs three times the rest of the work, which must not fall behind the film. */
const MAX_TONE_MAPPED_HEIGHT = 720;
/** The picture's brightness and colours as a plain screen shows them. */
const TO_STANDARD_RANGE =
  'zscale=t=linear:npl=100,format=gbrpf32le,zscale=p=bt709,tonemap=hable:desat=0,zscale=t=bt709:m=bt709:r=tv';
const HIGH_RANGE = new Set(['smpte2084', 'arib-std-b67']);

/** Whether the film needs `TO_STANDARD_RANGE`; not every ffmpeg has its filters. */
export function needsToneMapping({ video }: FeedRequest, contents: FilmContents): boolean {
  const { transfer = '' } = contents.video.find(({ stream }) => stream === video?.stream) ?? {};
  return video?.convert === true && HIGH_RANGE.has(transfer);
}

const filterLists = new Map<string, Promise<string>>();

export async function canToneMap(ffmpeg: string): Promise<boolean> {
  const list =
    filterLists.get(ffmpeg) ??
    promisify(execFile)(ffmpeg, ['-hide_banner', '-filters']).then(
      ({ stdout }) => stdout,
      () => '',
    );
  filterLists.set(ffmpeg, list);
  return / zscale .*/.test(await list) && / tonemap /.test(await list);
}

function videoArguments(request: FeedRequest, contents: FilmContents, toneMap: boolean): string[] {
  const { video: plan, burn, burnDelayMs = 0 } = request;
  const video = contents.video.find(({ stream }) => stream === plan?.stream);
  if (!plan || !video) return [];
  if (!plan.convert)
    return ['-map', `0:${plan.stream}`, '-c:v', 'copy', ...(video.codec === 'hevc' ? ['-tag:v', 'hvc1'] : [])];
  const steps = [`scale=-2:'min(${toneMap ? MAX_TONE_MAPPED_HEIGHT : MAX_HEIGHT},ih)'`];
  if (toneMap) steps.push(TO_STANDARD_RANGE);
  steps.push('format=yuv420p');
  const drawn = contents.text.some(({ stream, isBitmap }) => stream === burn && isBitmap);
  const picture = drawn
    ? [
        '-filter_complex',
        `[0:${burn}]setpts=PTS+${burnDelayMs / 1000}/TB[sub];[sub][0:${plan.stream}]scale2ref[s][v];[v][s]overlay,${steps.join(',')}[out]`,
        '-map',
        '[out]',
      ]
    : ['-map', `0:${plan.stream}`, '-vf', steps.join(',')];
  // The way to the page costs nothing, so size gives way to speed.
  const quality = ['-preset', 'superfast', '-crf', '20', '-maxrate', '25M', '-bufsize', '25M', '-profile:v', 'high'];
  return [...picture, '-c:v', 'libx264', ...quality, '-g', '48', '-tune', 'zerolatency'];
}

function audioArguments({ audio: plan }: FeedRequest, contents: FilmContents): string[] {
  const audio = contents.audio.find(({ stream }) => stream === plan?.stream);
  if (!plan || !audio) return [];
  const map = ['-map', `0:${plan.stream}`];
  if (plan.convert) {
    // The browser takes more than two channels apart only when they stand in one of the usual orders.
    const layout = ['-af', 'aformat=channel_layouts=mono|stereo|5.1'];
    return [...map, '-c:a', 'aac', '-b:a', audio.channels > 2 ? '448k' : '192k', ...layout];
  }
  return [...map, '-c:a', 'copy', ...(audio.codec === 'aac' ? ['-bsf:a', 'aac_adtstoasc'] : [])];
}

/** The text tracks that come along with the picture, each through a pipe of its own. */
function textStreams(contents: FilmContents): FilmText[] {
  if (hasTextApart(contents)) return [];
  return contents.text.filter(({ isBitmap, codec }) => !isBitmap && TEXT_CODECS.has(codec));
}

/** One text track as the lines of an ASS file, each as soon as it is read. */
function textArguments({ stream, codec }: FilmText, pipe: number): string[] {
  const isAss = codec === 'ass' || codec === 'ssa';
  return [
    ...['-map', `0:${stream}`, '-c:s', isAss ? 'copy' : 'ass', '-ignore_readorder', '1', '-flush_packets', '1'],
    ...['-f', 'ass', `pipe:${pipe}`],
  ];
}

/** Reads a film from a moment on, by the film's own clock. */
function inputArguments(address: string, start: number, { hasOddNames }: FilmContents): string[] {
  return [
    ...['-hide_banner', '-nostdin', '-loglevel', 'error', '-copyts', '-start_at_zero'],
    ...(start > 0 ? ['-ss', start.toFixed(3)] : []),
    ...[...inputOptions(hasOddNames), '-i', address],
  ];
}

const FIRST_TEXT_PIPE = 3;
/** A transport stream has no index: ffmpeg begins anywhere in it, and has no picture before the next key frame. */
const TO_KEY_FRAME_S = 5;

function feedArguments(address: string, request: FeedRequest, contents: FilmContents, toneMap: boolean): string[] {
  const text = textStreams(contents).flatMap((track, index) => textArguments(track, FIRST_TEXT_PIPE + index));
  // A copied picture starts at the key frame before the wanted moment, and the sound has to start there as well.
  const isCopied = !request.video?.convert;
  const lead = isCopied && contents.container === 'mpegts' ? TO_KEY_FRAME_S : 0;
  return [
    ...(isCopied ? ['-noaccurate_seek'] : []),
    ...inputArguments(address, Math.max(0, request.start - lead), contents),
    ...videoArguments(request, contents, toneMap),
    ...audioArguments(request, contents),
    ...['-map_chapters', '-1', '-map_metadata', '-1', '-max_muxing_queue_size', '4096'],
    // Where all else is copied, cues in an old alphabet would make a film that has played to its end a failure.
    ...['-max_error_rate', '1'],
    // Older versions call some formats in an MP4 an experiment, lossless sound among them.
    ...['-strict', '-2'],
    ...['-movflags', 'frag_discont+delay_moov+default_base_moof', '-frag_duration', '400000', '-use_editlist', '0'],
    ...['-avoid_negative_ts', 'disabled', '-output_ts_offset', String(FEED_SHIFT_S), '-flush_packets', '1'],
    ...['-f', 'mp4', 'pipe:1'],
    ...text,
  ];
}

function frame(kind: number, body: Uint8Array): Buffer {
  const head = Buffer.alloc(5);
  head[0] = kind;
  head.writeUInt32BE(body.length, 1);
  return Buffer.concat([head, body]);
}

function eachLine(source: Readable | null | undefined, tell: (line: string) => void): void {
  let rest = '';
  source?.setEncoding('utf8').on('data', (chunk: string) => {
    const lines = (rest + chunk).split('\n');
    rest = (lines.pop() ?? '').slice(0, 100_000);
    for (const line of lines) tell(line.replace(/\r$/, ''));
  });
}

/** The cues of one text track from a moment on, until the reader has enough. */
export function startText(
  film: Film,
  ffmpeg: string,
  address: string,
  start: number,
  track: FilmText,
  contents: FilmContents,
): Readable {
  const child = film.run(ffmpeg, [...inputArguments(address, start, contents), ...textArguments(track, 1)], 2);
  child.stderr?.resume();
  const lines = child.stdout as Readable;
  lines.once('close', () => child.kill('SIGKILL'));
  return lines;
}

/**
 * The film from one moment on, as fragments that a browser takes, with the cues of every text track beside them.
 * ffmpeg works no further ahead than the page reads, and ends with the page's interest.
 */
export function startFeed(
  film: Film,
  ffmpeg: string,
  address: string,
  request: FeedRequest,
  contents: FilmContents,
  toneMap: boolean,
): Readable {
  const texts = textStreams(contents);
  const child = film.run(
    ffmpeg,
    feedArguments(address, request, contents, toneMap),
    FIRST_TEXT_PIPE - 1 + texts.length,
  );
  const wire = new PassThrough({ highWaterMark: 1024 * 1024 });
  const pipes = child.stdio.slice(1) as Readable[];
  const send = (kind: number, body: Uint8Array) => {
    if (wire.writable && !wire.write(frame(kind, body))) for (const pipe of pipes) pipe.pause();
  };
  const tell = (message: FeedMessage) => send(FEED_FRAME.message, Buffer.from(JSON.stringify(message)));
  child.stdout?.on('data', (chunk: Buffer) => send(FEED_FRAME.media, chunk));
  wire.on('drain', () => {
    for (const pipe of pipes) pipe.resume();
  });
  eachLine(child.stdio[2] as Readable, (text) => tell({ kind: 'log', text: film.withoutAddresses(text) }));
  texts.forEach(({ stream }, index) => {
    eachLine(child.stdio[FIRST_TEXT_PIPE + index] as Readable, (line) => tell({ kind: 'cue', stream, line }));
  });
  const end = (failed: boolean) => {
    tell({ kind: 'end', failed });
    wire.end();
  };
  child.once('error', () => end(true));
  // ffmpeg takes a film that is cut off for one that ends there.
  child.once('close', (code) => end(code !== 0 || film.traffic.isCutOff));
  wire.once('close', () => {
    child.kill('SIGKILL');
    // One that waits with something unread would stay open for ever.
    for (const pipe of pipes) pipe.destroy();
  });
  return wire;
}
