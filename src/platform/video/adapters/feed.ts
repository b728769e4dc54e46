import {
  CONVERSION_LEAD_S,
  FEED_SHIFT_S,
  type FeedMessage,
  type FilmContents,
  isEndless,
} from '../../../../device/films/wire';
import type { MediaController } from '../mediaController';
import { isNearEnd } from '../playbackChecks';
import type { OpenFilm } from './film';
import { type FeedPlan, LATE_SOUND_S } from './formats';
import { watchStalls } from './stalls';

const DEFAULT_AHEAD_S = 120;
const DEFAULT_AHEAD_BYTES = 100 * 1024 * 1024;

/**
 * How far behind the live edge a live stream is played. It arrives in segments of some seconds, so with a smaller
 * distance playback would stop before each segment.
 */
const LIVE_SLACK_S = 6;
/** Length of the range at the start of a live stream that is always seekable. Browsers may ignore an empty range. */
const LIVE_START_S = 0.1;

const MAX_FILM_S = 100 * 3600;
/**
 * A feed starts at least this long before the end of its shortest stream. Otherwise it would lack data of that stream.
 */
const BEFORE_END_S = 2;
/** How long the picture may stand still after a short seek back. A new run would interrupt the film for longer. */
const MAX_STILL_S = 1;
/** How much later than requested a feed may begin. */
const LATE_S = 0.4;
/** How much of a live channel must stay buffered when its beginning is skipped. */
const LIVE_AHEAD_S = 2;

interface FeedListener {
  /** The feed starts or restarts, and reads the film from `at` on. */
  begins(at: number): void;
  message(message: FeedMessage): void;
  /** The copied video begins later than requested, since the browser has dropped its first frames. */
  beginsLate(): void;
  /** The film's sound only starts at `at`, which the file may not state. Firefox can't play the part before it. */
  soundBegins(at: number): void;
  /** The video is converted more slowly than it plays. */
  fallsBehind(plan: FeedPlan): void;
  /** The feed ended early, and everything buffered has been played. */
  brokeOff(): void;
  /** Like `brokeOff`, for a live channel whose host has closed the connection. */
  disconnected(): void;
}

/**
 * Plays a film that ffmpeg in the companion repacks or converts. Keeps the film's timestamps, and reads a little ahead.
 */
export class Feed {
  private readonly media = new MediaSource();
  private readonly address = URL.createObjectURL(this.media);
  private readonly opened: Promise<unknown>;
  private buffer: SourceBuffer | null = null;
  private plan: FeedPlan | null = null;
  /** Aborts the current run. Each call of `play` starts a new one, which reads the film from another position. */
  private run = new AbortController();
  /** Whether the buffer contains data of the current run, and no other. */
  private isFed = false;
  /** Where the current run's converted video begins. Its sound begins earlier, which browsers report as buffered. */
  private videoStart = 0;
  /** Whether the current run has paused reading because the buffer was full. */
  private wasFull = false;
  /** Each run of a live stream starts at the live edge, with its clock at 0. */
  private readonly isLive: boolean;
  private readonly ends = new AbortController();

  constructor(
    private readonly controller: MediaController,
    private readonly film: OpenFilm,
    private readonly contents: FilmContents,
    private readonly listener: FeedListener,
  ) {
    this.isLive = contents.isLive ?? false;
    this.opened = new Promise((resolve) => this.media.addEventListener('sourceopen', resolve, { once: true }));
    controller.element.src = this.address;
    const { signal } = this.ends;
    controller.element.addEventListener('waiting', () => this.skipGap(), { signal });
    // A slow conversion looks the same as ffmpeg waiting for the next segment of a live playlist.
    const canTell = !contents.isLive || isEndless(contents);
    watchStalls(controller.element, film, signal, () => {
      if (canTell && this.plan?.request.video?.convert) listener.fallsBehind(this.plan);
    });
  }

  close(): void {
    this.run.abort();
    this.ends.abort();
    URL.revokeObjectURL(this.address);
  }

  /** Plays by `plan` from `wanted` on, and moves the element there. */
  play(plan: FeedPlan, wanted: number): void {
    const at = this.isLive ? 0 : wanted;
    const hasChanged = this.plan !== null && this.plan.type !== plan.type;
    this.plan = plan;
    this.isFed = false;
    this.wasFull = false;
    this.listener.begins(at);
    this.run.abort();
    this.run = new AbortController();
    const { signal } = this.run;
    this.prepare(plan.type, hasChanged, at, signal)
      .then(() => this.fill(plan, at, signal))
      .catch((error: unknown) => {
        // An element that has failed rejects all data. It reports the failure itself.
        if (signal.aborted || this.controller.element.error) return;
        this.listener.message({ kind: 'log', text: error instanceof Error ? error.message : String(error) });
        this.listener.brokeOff();
      });
  }

  seek(time: number): void {
    const { element } = this.controller;
    const { buffered } = element;
    if (this.isLive) {
      const oldest = buffered.length > 0 ? buffered.start(0) : 0;
      element.currentTime = Math.max(Math.min(time, this.newest()), oldest);
      return;
    }
    // Without `isFed`, the buffer contains data of an earlier run, which is about to be removed.
    const isThere =
      this.isFed &&
      time > this.videoStart - MAX_STILL_S &&
      Array.from({ length: buffered.length }, (_, index) => index).some(
        (index) =>
          buffered.start(index) <= time && (buffered.end(index) > time + 0.5 || this.media.readyState === 'ended'),
      );
    element.currentTime = time;
    if (!isThere && this.plan) this.play(this.plan, time);
  }

  /** Jumps to the live edge. If reading has paused because the buffer was full, that takes a new run. */
  seekToLive(): void {
    if (this.isLive && this.wasFull && this.plan) this.play(this.plan, 0);
    else this.seek(this.newest());
  }

  private newest(): number {
    const { buffered } = this.controller.element;
    return buffered.length > 0 ? Math.max(0, buffered.end(buffered.length - 1) - LIVE_SLACK_S) : 0;
  }

  private async prepare(type: string, hasChanged: boolean, at: number, signal: AbortSignal): Promise<void> {
    await this.opened;
    if (signal.aborted) return;
    if (!this.buffer) {
      this.buffer = this.media.addSourceBuffer(type);
      this.media.duration = this.contents.duration ?? Number.POSITIVE_INFINITY;
      // Without a duration, the element could only seek within its buffer. In a live stream, only the seek to the start
      // of a new run needs more, since the buffer is empty then.
      this.media.setLiveSeekableRange(0, this.isLive ? LIVE_START_S : MAX_FILM_S);
    } else {
      // An earlier seek may still be emptying the buffer, which can't be aborted.
      await this.settled();
      if (signal.aborted) return;
      this.buffer.remove(0, Number.POSITIVE_INFINITY);
      await this.settled();
      if (signal.aborted) return;
      // Without `abort`, WebKitGTK drops the new data once it reaches the start of the old data. `abort` throws if the
      // media has ended, but `remove` has reopened it.
      this.buffer.abort();
      if (hasChanged) this.buffer.changeType(type);
    }
    this.buffer.timestampOffset = -FEED_SHIFT_S;
    // Without this seek, the element would show no picture before the next key frame, while the sound plays. If it has
    // no media yet, it starts at 0 by itself.
    if (at > 0 || this.controller.element.readyState > HTMLMediaElement.HAVE_NOTHING) this.controller.skipTo(at);
  }

  private async fill(plan: FeedPlan, at: number, signal: AbortSignal): Promise<void> {
    let bytes = 0;
    let hasEnded = false;
    // Starts early, so that a subtitle to be drawn into the picture has been read when it is due.
    const lead = plan.request.burn !== undefined ? 5 : plan.request.video?.convert ? CONVERSION_LEAD_S : 0;
    const { video, audio, duration = Number.POSITIVE_INFINITY } = this.contents;
    const fed = [...video, ...audio].filter(({ stream }) =>
      [plan.request.video?.stream, plan.request.audio?.stream].includes(stream),
    );
    const start = Math.max(0, Math.min(at - lead, ...fed.map(({ end = duration }) => end - BEFORE_END_S)));
    this.videoStart = plan.request.video?.convert ? start : 0;
    const dueAt = Math.max(at, ...fed.map((stream) => stream.start ?? 0)) + LATE_S;
    const copiesPicture = start > 0 && plan.request.video?.convert === false;
    const copiesSound = plan.request.audio?.convert === false;
    // Converted sound only gets silence if the film states that it begins late, which not every file does.
    const mayLackSilence = plan.request.audio?.convert === true && start === 0 && !this.isLive;
    if (this.isLive && plan.request.video) this.skipToPicture(signal);
    for await (const part of this.film.feed({ ...plan.request, start }, signal)) {
      if (signal.aborted) return;
      if (!(part instanceof Uint8Array)) {
        if (part.kind === 'end' && !part.failed) hasEnded = true;
        this.listener.message(part);
        continue;
      }
      await this.append(part, signal);
      if (signal.aborted) return;
      const { buffered } = this.controller.element;
      if (!this.isFed && buffered.length > 0 && buffered.start(0) > dueAt) {
        // Either the sound or the picture begins late. The sound is assumed first: converting it, with silence at the
        // start, is cheaper than converting the picture.
        if ((copiesSound || mayLackSilence) && buffered.start(0) > LATE_SOUND_S)
          return this.listener.soundBegins(buffered.start(0));
        if (copiesPicture) return this.listener.beginsLate();
      }
      // Ends the feed if the buffer has become empty. With intra refresh, all frames depend on the film's first one:
      // when the browser evicts that, it drops the others too.
      if (this.isFed && buffered.length === 0) return this.listener.brokeOff();
      this.isFed = buffered.length > 0;
      bytes += part.length;
      this.skipGap();
      await this.roomAhead(at, bytes, signal);
    }
    if (signal.aborted) return;
    // ffmpeg also reports success if a file is cut short, or if it has lost its position. So this checks how far the
    // received data reaches.
    const dueEnd = Math.min(...fed.map(({ end = duration }) => end));
    const { buffered } = this.controller.element;
    const fedEnd = buffered.length > 0 ? buffered.end(buffered.length - 1) : 0;
    // `earliestEnd` depends on `film.traffic`, which may not have been updated yet if the film is short.
    if (!Number.isFinite(dueEnd)) await this.film.fetchTraffic();
    if (signal.aborted) return;
    const end = Number.isFinite(dueEnd) ? dueEnd : this.controller.earliestEnd();
    const isWhole = hasEnded && bytes > 0 && isNearEnd(fedEnd, end);
    const isCutOff = isWhole && isEndless(this.contents);
    if (isWhole && !isCutOff) {
      if (this.media.readyState === 'open') this.media.endOfStream();
      return;
    }
    await this.playedOut(signal);
    if (signal.aborted) return;
    if (isCutOff) this.listener.disconnected();
    else this.listener.brokeOff();
  }

  /** Skips the sound before a channel's first key frame: up to ten seconds, in which the picture would stand still. */
  private skipToPicture(signal: AbortSignal): void {
    const { element } = this.controller;
    element.requestVideoFrameCallback((_, { mediaTime }) => {
      const to = Math.min(mediaTime, element.currentTime + this.ahead() - LIVE_AHEAD_S);
      if (!signal.aborted && to > element.currentTime + LATE_S) this.controller.skipTo(to);
    });
  }

  private async append(part: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<void> {
    while (this.buffer && !signal.aborted) {
      try {
        this.buffer.appendBuffer(part);
        return await this.settled();
      } catch (error) {
        if (!(error instanceof DOMException) || error.name !== 'QuotaExceededError') throw error;
        const seen = this.controller.element.currentTime - 5;
        if (seen > 0) {
          this.buffer.remove(0, seen);
          await this.settled();
        }
        await pause(500, signal);
      }
    }
  }

  /** Waits until the buffer accepts a change. Checks after each `updateend`, which may belong to an earlier change. */
  private async settled(): Promise<void> {
    const { buffer } = this;
    while (buffer?.updating) {
      await new Promise((resolve) => buffer.addEventListener('updateend', resolve, { once: true }));
    }
  }

  private ahead(): number {
    const { buffered, currentTime } = this.controller.element;
    return buffered.length === 0 ? 0 : buffered.end(buffered.length - 1) - currentTime;
  }

  private async roomAhead(start: number, bytes: number, signal: AbortSignal): Promise<void> {
    for (;;) {
      const { maxBufferMs, targetBufferBytes = DEFAULT_AHEAD_BYTES } = this.controller.props.bufferConfig ?? {};
      const ahead = this.ahead();
      const fed = Math.max(1, this.controller.element.currentTime + ahead - start);
      // A gap in the sound counts as buffered, but the element needs the data after it to start.
      const needsMore = this.controller.element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
      const limit = maxBufferMs === undefined || needsMore ? DEFAULT_AHEAD_S : maxBufferMs / 1000;
      if (signal.aborted || ahead < 5 || (ahead < limit && (bytes / fed) * ahead < targetBufferBytes)) return;
      this.wasFull = true;
      // With much data buffered, checks less often, unless the user seeks.
      await pause(ahead > 20 ? 2000 : 500, signal, this.controller.element);
    }
  }

  private async playedOut(signal: AbortSignal): Promise<void> {
    while (!signal.aborted && this.ahead() > 1) await pause(500, signal);
  }

  /**
   * Skips a gap in the buffer, which later data never fills. Damaged films have gaps, and so does a live stream after a
   * long pause.
   */
  private skipGap(): void {
    const { buffered, currentTime } = this.controller.element;
    if (!this.isFed) return;
    for (let index = 0; index < buffered.length; index++) {
      const start = buffered.start(index);
      if (start > currentTime) this.controller.skipTo(start + 0.001);
      if (start > currentTime || buffered.end(index) > currentTime + 0.1) return;
    }
  }
}

/** Resolves after `ms`, or earlier if `signal` aborts or `element` seeks. */
function pause(ms: number, signal: AbortSignal, element?: HTMLMediaElement): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal.removeEventListener('abort', end);
      element?.removeEventListener('seeking', end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal.addEventListener('abort', end);
    element?.addEventListener('seeking', end);
  });
}
