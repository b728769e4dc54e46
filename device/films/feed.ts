import type { ChildProcess } from 'node:child_process';
import { PassThrough, type Readable } from 'node:stream';
import {
  type FeedCheck,
  type FfmpegFeatures,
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
  isEndless,
} from './wire';

/**
 * How long before the requested position ffmpeg starts to read. Without an index, ffmpeg can't seek precisely, so each
 * new attempt starts earlier, until there is a key frame before the position.
 */
const LEADS_S = [0, 4, 12, 40, 150];
const WITHOUT_INDEX = /^(mpegts|mpeg)$/;
/** Limit for the data buffered while waiting for a key frame. Beyond it, the attempt is accepted without one. */
const MAX_HELD_BYTES = 32 * 1024 * 1024;
/** How long ffmpeg may have no output while a channel's data arrives. */
const MAX_QUIET_S = 5;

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

/**
 * Parses ffmpeg's "framecrc" output: a header with the time base, then a line with stream, DTS and PTS for each frame.
 */
function onFrameTime(source: Readable | undefined, onTime: (seconds: number) => void): void {
  let timeBase = 0;
  eachLine(source, (line) => {
    const [, numerator, denominator] = /^#tb 0: (\d+)\/(\d+)/.exec(line) ?? [];
    if (numerator) timeBase = Number(numerator) / Number(denominator);
    // A missing timestamp is a huge negative number.
    else if (line.startsWith('0,')) onTime(Math.max(...line.split(',').slice(1, 3).map(Number)) * timeBase);
  });
}

/** Streams the cues of a text track from `start` on, until the reader closes the stream. */
export function startTextStream(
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
 * Calls `report` when ffmpeg has no more output for a channel whose data still arrives. It can't follow a change of the
 * stream numbers or of the sound format.
 */
function onStandstill(film: Film, child: ChildProcess, report: () => void): void {
  const media = child.stdio[1] as Readable | undefined;
  let hasMedia = false;
  let quietS = 0;
  let readBytes = 0;
  const clock = setInterval(() => {
    const { bytes } = film.traffic.now();
    quietS = hasMedia && bytes > readBytes && !media?.isPaused() ? quietS + 1 : 0;
    readBytes = bytes;
    if (quietS > MAX_QUIET_S) report();
  }, 1000);
  media?.on('data', () => {
    hasMedia = true;
    quietS = 0;
  });
  child.once('close', () => clearInterval(clock));
}

/**
 * Streams the film as fragmented MP4, together with the cues of its text tracks. ffmpeg pauses while the page doesn't
 * read, and ends when the page closes the stream.
 */
export function startFeed(
  film: Film,
  ffmpeg: string,
  asked: FeedRequest,
  contents: FilmContents,
  features: FfmpegFeatures,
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
    const args = feedArguments(input, request, contents, features, checks);
    const child = film.run(ffmpeg, args, FIRST_TEXT_PIPE - 1 + texts.length);
    const pipes = child.stdio as unknown as (Readable | undefined)[];
    /** Until all `checks` have passed, output is buffered in `held`. */
    let state: 'checking' | 'sending' | 'stopped' = checks.size > 0 ? 'checking' : 'sending';
    const held: Buffer[] = [];
    let heldBytes = 0;
    let hasMedia = false;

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
      // A paused pipe with unread data would stay open forever.
      for (const pipe of pipes) pipe?.destroy();
    };
    const retry = (leads = longerLeads) => {
      stop();
      attempt(request, leads);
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
    pipes[1]?.on('data', (chunk: Buffer) => {
      hasMedia = true;
      send(FEED_FRAME.media, chunk);
    });
    // The page then opens the channel again.
    if (isEndless(contents)) onStandstill(film, child, () => end(false));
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
      // Converts the video, since browsers can't play it as it is. The page needn't know: it gets H.264 either way.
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
      // ffmpeg treats a lost connection as the end of the film, so its exit code alone doesn't show the failure.
      const { isCutOff } = film.traffic;
      if (film.isAnalyzedBriefly && state !== 'stopped' && code && !hasMedia && !isCutOff) {
        // The first key frame or the sound probably came after the analysis had ended.
        film.isAnalyzedBriefly = false;
        retry([lead, ...longerLeads]);
      } else if (state === 'checking' && canBeginEarlier && code !== null && !isCutOff) retry();
      else end(code !== 0 || isCutOff);
    });
  }

  attempt(asked, LEADS_S.slice(WITHOUT_INDEX.test(contents.container) ? 1 : 0));
  return wire;
}
