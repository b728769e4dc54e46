import type { OpenFilm } from './adapters/film';
import { bufferedUntil } from './bufferedUntil';
import type { CueList } from './cues';
import { createFreezeFrame } from './freezeFrame';
import { watchLostSeeks } from './lostSeeks';
import { isNearEnd, type PlaybackFault, playsSilently } from './playbackChecks';
import { createAudioEffects } from './sound';
import { watchStuckPlayback } from './stuckPlayback';
import type { EmitVideoEvent, VideoEvents, VideoFailure, VideoProps } from './videoView';

const PROGRESS_MS = 250;
const SPARSE_PROGRESS_MS = 500;
const BANDWIDTH_MS = 1000;
const END_IN_SIGHT_S = 5;

/** State that is reset for every source. Times are in seconds of the film. */
const filmState = (film: OpenFilm | null, startAt: number | null) => ({
  film,
  /** The element's `currentTime` at the film's start. */
  origin: 0,
  /** The position that `now` returns until the element has loaded. Meanwhile the last frame is shown. */
  pendingStart: startAt,
  isLoaded: false,
  /** The source was closed or has failed. No more events are sent for it. */
  isOver: film === null,
  isLive: false,
  duration: 0,
  pictureEnd: 0,
  /** The last playback position. The element's own may jump to the duration when it runs out of media. */
  reached: 0,
  /** The `currentTime` that `skipTo` last set. */
  skippedTo: null as number | null,
  /** The gap that `skipGap` last skipped, in the element's time. */
  gap: null as { from: number; to: number } | null,
  isSoundChecked: false,
  hasFrame: false,
  isBuffering: true,
  reportedBytes: 0,
  /** In bytes per second. */
  reportedRate: -1,
  /** `performance.now()` when the metadata had loaded. */
  metadataAt: 0,
  cues: null as CueList | null,
});

/**
 * The video element, with what all adapters have in common: applies the props for pause, rate, size and sound, and
 * sends the view's events.
 */
export interface MediaController {
  readonly element: HTMLVideoElement;
  props: VideoProps;
  /** The element's `currentTime` at the film's start. Above 0 only for live streams. */
  origin: number;
  /** The current position in the film, in seconds. */
  now(): number;
  /** Starts a new source at `startAt`. No more events are sent for the previous one. */
  begin(film: OpenFilm, startAt: number): void;
  /** To be called before the element loads the same source again. Until it has, `now` returns `time`. */
  restartAt(time: number): void;
  /** Shows the current frame until the element has loaded again. */
  freezeFrame(): void;
  leave(): void;
  /**
   * Reports that the source can play. Further calls do nothing. If playback stops well before `pictureEnd`, that is a
   * fault and not the end.
   */
  loaded(info: { duration?: number; pictureEnd?: number; isLive?: boolean }): void;
  /** Reports that the source has failed, and stops playback. Further calls do nothing. */
  failed(error: VideoFailure): void;
  showCues(cues: CueList | null): void;
  cuesChanged(): void;
  /** The earliest possible end of a film without a stated duration. If playback stops before, the file was cut off. */
  earliestEnd(): number;
  /** Moves the element past a gap in the media, without an `onSeek` event. */
  skipTo(elementTime: number): void;
  /**
   * Seeks to `to`, since the film has no data between `from` and `to`. While it is paused there, `now` returns `from`: a
   * watch party only starts once everybody has reached the requested position.
   */
  skipGap(gap: { from: number; to: number }): void;
  applyProps(): void;
  emit: EmitVideoEvent;
  close(): void;
}

export function createMediaController(
  element: HTMLVideoElement,
  canvas: HTMLCanvasElement,
  emit: EmitVideoEvent,
  initialProps: VideoProps,
  onFault: (fault: PlaybackFault) => void,
): MediaController {
  const sound = createAudioEffects(element);
  element.preload = 'auto';
  const ends = new AbortController();
  const freezeFrame = createFreezeFrame(element, canvas, ends.signal);
  let state = filmState(null, null);
  let clock: ReturnType<typeof setInterval> | undefined;
  let clockMs = 0;
  let sinceBandwidthMs = 0;
  let shown = '{}';
  let cueTimer: ReturnType<typeof setTimeout> | undefined;

  const on = (name: keyof HTMLMediaElementEventMap, listener: () => void) =>
    element.addEventListener(name, listener, { signal: ends.signal });

  function reportBuffering(): void {
    if (state.isOver || state.pendingStart !== null) return;
    // Shaka Player stops playback for buffering by setting the rate to 0, before the element has run out of data.
    const isHeld = element.playbackRate === 0;
    const now = !element.ended && (isHeld || element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA);
    if (now === state.isBuffering) return;
    state.isBuffering = now;
    emit('onBuffer', { isBuffering: now });
  }

  function play(): void {
    sound.wake();
    element.play().catch((error: unknown) => {
      // Other errors only mean that a pause or the next source came first.
      if (error instanceof DOMException && error.name === 'NotAllowedError') emit('onPausedByDevice', { paused: true });
    });
  }

  function watchFrames(): void {
    const own = state;
    element.requestVideoFrameCallback(() => {
      if (own !== state || state.isOver) return;
      state.hasFrame = true;
      if (state.metadataAt > 0) emit('onDecoderInit', { initMs: Math.round(performance.now() - state.metadataAt) });
      reportProgress();
    });
  }

  /** The browser renders no frames of radio, and none while the page is hidden, so loaded data counts as a picture. */
  const hasPicture = () =>
    state.hasFrame ||
    ((document.hidden || element.videoWidth === 0) &&
      state.pendingStart === null &&
      element.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA);

  function bufferedEnd(): number {
    const { buffered, currentTime, readyState } = element;
    if (state.pendingStart !== null) return state.pendingStart + state.origin;
    return bufferedUntil(buffered, currentTime, readyState >= HTMLMediaElement.HAVE_FUTURE_DATA);
  }

  /**
   * Corrects a stated duration that is too short, since the player would close at the stated end. Shortly before it,
   * the browser already knows that the film is longer.
   */
  function growDuration(): void {
    if (state.duration === 0 || state.isLive || state.pendingStart !== null || element.seeking || element.ended) return;
    const time = controller.now();
    // Until the stated end is near, a different duration may only be a rounding error.
    if (time < state.duration - END_IN_SIGHT_S) return;
    const found = element.duration - state.origin;
    state.duration = Math.max(state.duration, time, Number.isFinite(found) ? found : 0);
  }

  /**
   * The start position, if the file is too short for it and hasn't loaded yet. Browsers then move to the file's end. The
   * link may lead to a clip by now.
   */
  function missedStart(): number | undefined {
    const { startPositionSeconds = 0 } = controller.props.source;
    return !state.isLoaded && startPositionSeconds > element.duration ? startPositionSeconds : undefined;
  }

  function reportProgress(): void {
    if (!state.film || state.isOver) return;
    // After a seek to a damaged segment, Shaka Player empties the element, and so loses the position, before it fails.
    if (isPlaying() && element.readyState === HTMLMediaElement.HAVE_NOTHING) return;
    growDuration();
    const { bytes, rate, firstByteMs, lastByteAgoMs } = state.film.traffic;
    // Before the source has loaded, a progress event means that data has arrived. The app uses it to detect a silent
    // host.
    if (!state.isLoaded && bytes === state.reportedBytes) return;
    state.reportedBytes = bytes;
    const { seekable } = element;
    const reach =
      state.isLive && seekable.length > 0 ? seekable.end(seekable.length - 1) - state.origin : state.duration;
    emit('onProgress', {
      currentTime: missedStart() ?? controller.now(),
      playableDuration: bufferedEnd() - state.origin,
      seekableDuration: reach > 0 ? reach : undefined,
      dlBps: bytes > 0 ? rate : undefined,
      lastByteAgoMs,
      firstByteMs,
      hasRenderedFrame: hasPicture(),
      isLive: state.isLive || undefined,
    });
  }

  function drawCues(): void {
    clearTimeout(cueTimer);
    const time = controller.now() - (controller.props.subtitleDelayMs ?? 0) / 1000;
    const payload: VideoEvents['onTimedText'] = state.cues?.at(time) ?? {};
    const text = JSON.stringify(payload);
    if (text !== shown) {
      shown = text;
      emit('onTimedText', payload);
    }
    const wait = ((state.cues?.nextChange(time) ?? Number.POSITIVE_INFINITY) - time) / element.playbackRate;
    if (!element.paused && wait < 2) cueTimer = setTimeout(drawCues, Math.max(10, wait * 1000));
  }

  function tick(): void {
    reportProgress();
    drawCues();
    sinceBandwidthMs += clockMs;
    if (!state.film || state.isOver || sinceBandwidthMs < BANDWIDTH_MS) return;
    sinceBandwidthMs = 0;
    const { rate } = state.film.traffic;
    if (rate > 0 || state.reportedRate > 0) emit('onBandwidthUpdate', { bitrate: rate * 8 });
    state.reportedRate = rate;
  }

  function setClock(): void {
    const wanted = controller.props.sparseProgress ? SPARSE_PROGRESS_MS : PROGRESS_MS;
    if (wanted === clockMs || ends.signal.aborted) return;
    clockMs = wanted;
    clearInterval(clock);
    clock = setInterval(tick, clockMs);
  }

  const isAtEnd = (time: number) => isNearEnd(time, state.pictureEnd || controller.earliestEnd());

  const controller: MediaController = {
    element,
    emit,
    props: initialProps,
    get origin() {
      return state.origin;
    },
    set origin(elementTime) {
      state.origin = elementTime;
    },
    now() {
      if (state.pendingStart !== null) return state.pendingStart;
      const { gap } = state;
      const isBeforeGap = gap && element.paused && Math.abs(element.currentTime - gap.to) < 0.01;
      const time = Math.max(0, (isBeforeGap ? gap.from : element.currentTime) - state.origin);
      if (!element.ended) return time;
      // The last played position may be lower than the duration, since subtitles or sound may be longer than the
      // picture. The app expects the duration at the end.
      return isAtEnd(state.reached) ? Math.max(time, state.duration) : state.reached;
    },
    freezeFrame,
    restartAt(time) {
      freezeFrame();
      state.pendingStart = time;
      if (!state.isBuffering) emit('onBuffer', { isBuffering: true });
      state.isBuffering = true;
    },
    begin(film, startAt) {
      state = filmState(film, startAt);
      drawCues();
      watchFrames();
      emit('onBuffer', { isBuffering: true });
    },
    leave() {
      state.isOver = true;
      element.pause();
    },
    loaded(info) {
      if (state.isLoaded || state.isOver) return;
      state.isLoaded = true;
      state.isLive = info.isLive ?? false;
      state.duration = info.duration ?? 0;
      state.pictureEnd = info.pictureEnd ?? state.duration;
      emit('onLoad', {
        duration: info.duration || undefined,
        currentTime: controller.now(),
        naturalSize: { width: element.videoWidth, height: element.videoHeight },
        isLive: info.isLive,
      });
      emit('onAudioOutput', { bitstream: false });
      controller.applyProps();
      reportProgress();
    },
    failed(error) {
      if (state.isOver) return;
      controller.leave();
      emit('onPlayerLog', { level: 'error', source: 'player', text: error.errorString });
      emit('onError', { error });
    },
    showCues(next) {
      state.cues = next;
      drawCues();
    },
    cuesChanged: drawCues,
    earliestEnd: () => (state.film?.traffic.hasLength ? 0 : (controller.props.source.minSeconds ?? 0)),
    skipTo(elementTime) {
      state.skippedTo = elementTime;
      element.currentTime = elementTime;
    },
    skipGap(gap) {
      state.gap = gap;
      element.currentTime = gap.to;
    },
    applyProps() {
      const { paused = false, rate = 1, resizeMode, nightMode = false, stereoDownmix = false } = controller.props;
      element.style.objectFit = resizeMode === 'cover' ? 'cover' : 'contain';
      // A rate outside the browser's range would throw.
      const playable = Math.min(16, Math.max(0.0625, rate));
      element.defaultPlaybackRate = playable;
      element.playbackRate = playable;
      sound.apply({ nightMode, stereoDownmix });
      if (paused && !element.paused) element.pause();
      else if (!paused && element.paused && state.isLoaded && !state.isOver && !element.ended) play();
      drawCues();
      setClock();
    },
    close() {
      state.isOver = true;
      ends.abort();
      clearInterval(clock);
      clearTimeout(cueTimer);
      sound.close();
      element.removeAttribute('src');
      element.load();
    },
  };

  for (const name of ['waiting', 'canplay', 'playing', 'seeked', 'loadeddata', 'ended', 'ratechange'] as const)
    on(name, reportBuffering);
  on('loadedmetadata', () => {
    state.metadataAt ||= performance.now();
    state.reached = state.pendingStart ?? 0;
    state.pendingStart = null;
    state.isSoundChecked = false;
  });
  const isPlaying = () => state.isLoaded && !state.isOver && state.pendingStart === null;
  on('timeupdate', () => {
    if (!isPlaying()) return;
    if (!element.ended) state.reached = controller.now();
    if (state.isSoundChecked || !playsSilently(element)) return;
    state.isSoundChecked = true;
    onFault('silent');
  });
  // If a film states no duration, the browser knows it after reading the whole file.
  on('durationchange', () => {
    if (!isPlaying() || state.isLive || state.duration > 0 || !Number.isFinite(element.duration)) return;
    if (isAtEnd(element.duration)) state.duration = element.duration;
  });
  on('ended', () => {
    if (!isPlaying()) return;
    if (isAtEnd(state.reached)) emit('onEnd', {});
    else onFault('endedEarly');
  });
  for (const name of ['pause', 'play'] as const) {
    on(name, () => {
      const { paused = false } = controller.props;
      // Changes by the props aren't reported, and neither is a pause at the end or after a failure.
      if (isPlaying() && !element.ended && !element.error && element.paused !== paused) {
        emit('onPausedByDevice', { paused: element.paused });
      }
    });
  }
  // If the film is loaded again, for example to convert it, the element is paused. Applying the props continues it.
  on('loadeddata', () => {
    if (state.isLoaded && !state.isOver) controller.applyProps();
  });
  on('seeking', () => {
    state.reached = element.currentTime - state.origin;
    const isOwn = state.skippedTo !== null && Math.abs(element.currentTime - state.skippedTo) < 0.01;
    state.skippedTo = null;
    if (isOwn || missedStart() || state.isOver || state.pendingStart !== null) return;
    emit('onSeek', { seekTime: controller.now() });
    reportBuffering();
    // An element that has ended is paused, so a seek must start it again. The exception is a seek to the end, where
    // `play` would start the film from the beginning.
    if (state.isLoaded && element.paused && !controller.props.paused && !element.ended) play();
  });
  for (const name of ['seeked', 'playing', 'pause', 'ratechange'] as const) on(name, drawCues);
  watchLostSeeks(element, ends.signal, () => controller.skipTo(element.currentTime + 0.001));
  watchStuckPlayback(element, ends.signal, () => {
    element.pause();
    play();
  });

  setClock();
  return controller;
}
