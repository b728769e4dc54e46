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

/** A live stream comes in pieces of some seconds; nearer to its end the picture would wait for each. */
const LIVE_SLACK_S = 6;

const LONGEST_FILM_S = 100 * 3600;
/** A feed begins at least so many seconds before the end of its shortest stream, or it would bring nothing of that. */
const BEFORE_END_S = 2;
/** Seconds by which a feed may begin after the wanted moment. */
const LATE_S = 0.4;

interface FeedListener {
  /** The film is read from this moment on. */
  begins(at: number): void;
  message(message: FeedMessage): void;
  /** The browser has thrown away the copied pictures at the wanted moment. */
  beginsLate(): void;
  /** The sound begins late, which not every file tells. Firefox has nothing to play before it. */
  soundBegins(at: number): void;
  /** The picture is converted more slowly than it plays. */
  fallsBehind(plan: FeedPlan): void;
  /** The feed ended early and nothing is left to play. */
  brokeOff(): void;
  /** Like `brokeOff`, when the host has ended a channel that has no end. */
  disconnected(): void;
}

/** Plays what ffmpeg in the companion makes of a film, on the film's own clock, a little ahead of the picture. */
export class Feed {
  private readonly media = new MediaSource();
  private readonly address = URL.createObjectURL(this.media);
  private readonly opened: Promise<unknown>;
  private buffer: SourceBuffer | null = null;
  private plan: FeedPlan | null = null;
  private run = new AbortController();
  /** Whether the buffer holds what the present run has brought, and nothing else. */
  private isFed = false;
  /** Whether the present run has left something unread for want of room. */
  private wasFull = false;
  /** A live stream can be had from now on alone, and its clock begins anew each time. */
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
    controller.element.addEventListener('waiting', () => this.skipHole(), { signal });
    // Between two pieces of a live playlist ffmpeg rests, and nothing tells that from work.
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

  /** Plays by a plan from a moment on, and moves the element there. */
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
        // An element that has failed refuses all data, and reports that itself.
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
    // What an earlier run has brought is about to go.
    const isThere =
      this.isFed &&
      Array.from({ length: buffered.length }, (_, index) => index).some(
        (index) =>
          buffered.start(index) <= time && (buffered.end(index) > time + 0.5 || this.media.readyState === 'ended'),
      );
    element.currentTime = time;
    if (!isThere && this.plan) this.play(this.plan, time);
  }

  /** To the newest of a live stream. What has not been read for want of room is newer than the buffer. */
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
      // Without a duration the element would seek no further than its buffer.
      if (!this.isLive) this.media.setLiveSeekableRange(0, LONGEST_FILM_S);
    } else {
      // An earlier seek may still be emptying the buffer, which nothing breaks off.
      await this.settled();
      if (signal.aborted) return;
      if (this.media.readyState === 'open') this.buffer.abort();
      this.buffer.remove(0, Number.POSITIVE_INFINITY);
      await this.settled();
      if (signal.aborted) return;
      if (hasChanged) this.buffer.changeType(type);
    }
    this.buffer.timestampOffset = -FEED_SHIFT_S;
    // Left where it is, the element would show no picture before the next key frame, though the sound goes on. Without
    // any media it begins at zero by itself.
    if (at > 0 || this.controller.element.readyState > HTMLMediaElement.HAVE_NOTHING) this.controller.skipTo(at);
  }

  private async fill(plan: FeedPlan, at: number, signal: AbortSignal): Promise<void> {
    let bytes = 0;
    let hasEnded = false;
    let hasBuffered = false;
    // A subtitle that is drawn into the picture must have come in before.
    const lead = plan.request.burn !== undefined ? 5 : plan.request.video?.convert ? CONVERSION_LEAD_S : 0;
    const { video, audio, duration = Number.POSITIVE_INFINITY } = this.contents;
    const fed = [...video, ...audio].filter(({ stream }) =>
      [plan.request.video?.stream, plan.request.audio?.stream].includes(stream),
    );
    const start = Math.max(0, Math.min(at - lead, ...fed.map(({ end = duration }) => end - BEFORE_END_S)));
    const dueAt = Math.max(at, ...fed.map((stream) => stream.start ?? 0)) + LATE_S;
    const copiesPicture = start > 0 && plan.request.video?.convert === false;
    const copiesSound = plan.request.audio?.convert === false;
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
      if (!hasBuffered && buffered.length > 0 && buffered.start(0) > dueAt) {
        // Either of the two may be missing. The sound comes first: it costs little to fill.
        if (copiesSound && buffered.start(0) > LATE_SOUND_S) return this.listener.soundBegins(buffered.start(0));
        if (copiesPicture) return this.listener.beginsLate();
      }
      // With intra refresh all pictures build on the film's first, and go with it when room is made.
      if (hasBuffered && buffered.length === 0) return this.listener.brokeOff();
      hasBuffered = buffered.length > 0;
      this.isFed = hasBuffered;
      bytes += part.length;
      this.skipHole();
      await this.roomAhead(at, bytes, signal);
    }
    if (signal.aborted) return;
    // ffmpeg also ends well where a file is cut short, or where it has lost its place.
    const dueEnd = Math.min(...fed.map(({ end = duration }) => end));
    const { buffered } = this.controller.element;
    const fedEnd = buffered.length > 0 ? buffered.end(buffered.length - 1) : 0;
    // A short film may have come in before the companion has told of its host.
    if (!Number.isFinite(dueEnd)) await this.film.askTraffic();
    if (signal.aborted) return;
    const end = Number.isFinite(dueEnd) ? dueEnd : this.controller.leastEnd();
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

  /** The buffer takes one change after the other. The news of an earlier one's end may come during the next. */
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
      // A gap in the sound counts as buffered, though the element needs what comes behind it to begin.
      const needsMore = this.controller.element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
      const limit = maxBufferMs === undefined || needsMore ? DEFAULT_AHEAD_S : maxBufferMs / 1000;
      if (signal.aborted || ahead < 5 || (ahead < limit && (bytes / fed) * ahead < targetBufferBytes)) return;
      this.wasFull = true;
      // With much in store there is no hurry, unless a seek uses it up.
      await pause(ahead > 20 ? 2000 : 500, signal, this.controller.element);
    }
  }

  private async playedOut(signal: AbortSignal): Promise<void> {
    while (!signal.aborted && this.ahead() > 1) await pause(500, signal);
  }

  /**
   * Goes on behind a hole: what comes later never fills it. A damaged film has some,
   * and a live stream that was paused for long has lost what it did not show.
   */
  private skipHole(): void {
    const { buffered, currentTime } = this.controller.element;
    if (!this.isFed) return;
    for (let index = 0; index < buffered.length; index++) {
      const start = buffered.start(index);
      if (start > currentTime) this.controller.skipTo(start + 0.001);
      if (start > currentTime || buffered.end(index) > currentTime + 0.1) return;
    }
  }
}

/** Ends early with the signal, and with a seek of the element if one is given. */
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
