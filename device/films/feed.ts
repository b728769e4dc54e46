import { PassThrough, type Readable } from 'node:stream';
import {
  type FeedCheck,
  FIRST_TEXT_PIPE,
  feedArguments,
  KEY_FRAME_PIPE,
  PICTURE_PIPE,
  textArguments,
  textStreams,
} from './feedArguments';
import type { Film } from './film';
import { onFirstPicture } from './firstPicture';
import { inputFrom } from './input';
import {
  CONVERSION_LEAD_S,
  FEED_FRAME,
  FEED_HEAD_BYTES,
  type FeedMessage,
  type FeedRequest,
  type FilmContents,
  type FilmText,
} from './wire';

/**
 * Seconds before the wanted moment from which a film is read, one try after the other, until a key frame comes in
 * time. In a film without an index ffmpeg lands anywhere, and has no clean picture before the next key frame.
 */
const LEADS_S = [0, 4, 12, 40, 150];
const WITHOUT_INDEX = /^(mpegts|mpeg)$/;
/** What a try may bring before it is taken as it is, with no key frame seen. */
const MAX_HELD_BYTES = 32 * 1024 * 1024;

function frame(kind: number, body: Uint8Array): Buffer {
  const head = Buffer.alloc(FEED_HEAD_BYTES);
  head[0] = kind;
  head.writeUInt32BE(body.length, 1);
  return Buffer.concat([head, body]);
}

function eachLine(source: Readable | undefined, onLine: (line: string) => void): void {
  let rest = '';
  source?.setEncoding('utf8').on('data', (chunk: string) => {
    const lines = (rest + chunk).split('\n');
    rest = (lines.pop() ?? '').slice(0, 100_000);
    for (const line of lines) onLine(line.replace(/\r$/, ''));
  });
}

/** Reads ffmpeg's list of frames: a time base in its header, then a stream, two times and more for each frame. */
function onFrameTime(source: Readable | undefined, onTime: (seconds: number) => void): void {
  let timeBase = 0;
  eachLine(source, (line) => {
    const [, numerator, denominator] = /^#tb 0: (\d+)\/(\d+)/.exec(line) ?? [];
    if (numerator) timeBase = Number(numerator) / Number(denominator);
    // A time that the file does not give is a huge negative number.
    else if (line.startsWith('0,')) onTime(Math.max(...line.split(',').slice(1, 3).map(Number)) * timeBase);
  });
}

/** The cues of one text track from a moment on, until the reader has enough. */
export function startText(
  film: Film,
  ffmpeg: string,
  start: number,
  track: FilmText,
  contents: FilmContents,
): Readable {
  const child = film.run(ffmpeg, [...inputFrom(film, contents, start).arguments, ...textArguments(track, 1)], 2);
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
  asked: FeedRequest,
  contents: FilmContents,
  toneMap: boolean,
): Readable {
  const texts = textStreams(asked, contents);
  const { codec } = contents.video.find(({ stream }) => stream === asked.video?.stream) ?? {};
  const wire = new PassThrough({ highWaterMark: 1024 * 1024 });

  function attempt(request: FeedRequest, [lead = 0, ...longerLeads]: number[]): void {
    const { video } = request;
    const from = Math.max(0, request.start - lead);
    const input = inputFrom(film, contents, from);
    const canBeginEarlier = from > 0 && longerLeads.length > 0;
    const checks = new Set<FeedCheck>();
    if (video && canBeginEarlier) checks.add('keyFrame');
    if (video?.convert && canBeginEarlier && codec === 'h264') checks.add('cleanPicture');
    if (video && !video.convert && codec === 'h264') checks.add('firstPicture');
    const args = feedArguments(input, request, contents, { toneMap, checks });
    const child = film.run(ffmpeg, args, FIRST_TEXT_PIPE - 1 + texts.length);
    const pipes = child.stdio as unknown as (Readable | undefined)[];
    /** While it is checked, what the try brings is held back. */
    let state: 'checking' | 'sending' | 'stopped' = checks.size > 0 ? 'checking' : 'sending';
    const held: Buffer[] = [];
    let heldBytes = 0;

    const write = (bytes: Buffer) => {
      if (wire.writable && !wire.write(bytes)) for (const pipe of pipes) pipe?.pause();
    };
    const resume = () => {
      for (const pipe of pipes) pipe?.resume();
    };
    const accept = () => {
      state = 'sending';
      for (const bytes of held.splice(0)) write(bytes);
    };
    const pass = (check: FeedCheck) => {
      checks.delete(check);
      if (checks.size === 0) accept();
    };
    const stop = () => {
      state = 'stopped';
      wire.off('drain', resume).off('close', stop);
      child.kill('SIGKILL');
      // One that waits with something unread would stay open for ever.
      for (const pipe of pipes) pipe?.destroy();
    };
    const retry = () => {
      stop();
      attempt(request, longerLeads);
    };
    const send = (kind: number, body: Uint8Array) => {
      if (state === 'sending') write(frame(kind, body));
      if (state !== 'checking') return;
      held.push(frame(kind, body));
      heldBytes += body.length;
      if (heldBytes > MAX_HELD_BYTES) accept();
    };
    const sendMessage = (message: FeedMessage) => send(FEED_FRAME.message, Buffer.from(JSON.stringify(message)));
    const end = (failed: boolean) => {
      if (state === 'stopped') return;
      accept();
      sendMessage({ kind: 'end', failed });
      wire.end();
    };

    wire.on('drain', resume).once('close', stop);
    pipes[1]?.on('data', (chunk: Buffer) => send(FEED_FRAME.media, chunk));
    eachLine(pipes[2], (text) => sendMessage({ kind: 'log', text: film.withoutAddresses(text) }));
    const passIfInTime = (check: FeedCheck) => (time: number) => {
      if (state !== 'checking') return;
      if (time + input.zero <= request.start + 0.01) pass(check);
      else retry();
    };
    const passIfWhole = (isWhole: boolean) => {
      if (state !== 'checking' || !video) return;
      if (isWhole) return pass('firstPicture');
      stop();
      // The page gets H.264 either way, so it need not know.
      const start = Math.max(0, request.start - CONVERSION_LEAD_S);
      attempt({ ...request, start, video: { ...video, convert: true } }, [lead, ...longerLeads]);
    };
    onFrameTime(pipes[KEY_FRAME_PIPE], passIfInTime('keyFrame'));
    if (video?.convert) onFrameTime(pipes[PICTURE_PIPE], passIfInTime('cleanPicture'));
    else onFirstPicture(pipes[PICTURE_PIPE], passIfWhole);
    texts.forEach(({ stream }, index) => {
      eachLine(pipes[FIRST_TEXT_PIPE + index], (line) => sendMessage({ kind: 'cue', stream, line }));
    });
    child.once('error', () => end(true));
    child.once('close', (code) => {
      // ffmpeg takes a film that is cut off for one that ends there.
      const { isCutOff } = film.traffic;
      if (state === 'checking' && canBeginEarlier && code !== null && !isCutOff) retry();
      else end(code !== 0 || isCutOff);
    });
  }

  attempt(asked, LEADS_S.slice(WITHOUT_INDEX.test(contents.container) ? 1 : 0));
  return wire;
}
