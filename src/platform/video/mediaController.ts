import type { OpenFilm } from './adapters/film';
import { bufferedUntil } from './bufferedUntil';
import type { CueList } from './cues';
import { createHeldPicture } from './heldPicture';
import { watchLostSeeks } from './lostSeeks';
import { isNearEnd, type PlaybackFault, playsSilently } from './playbackChecks';
import { createSound } from './sound';
import type { EmitVideoEvent, VideoEvents, VideoFailure, VideoProps } from './videoView';

const PROGRESS_MS = 250;
const SPARSE_PROGRESS_MS = 500;
const BANDWIDTH_MS = 1000;
const END_IN_SIGHT_S = 5;

/** All that begins anew with every source. Times are seconds of the film. */
const filmState = (film: OpenFilm | null, startAt: number | null) => ({
  film,
  /** On the element's clock. */
  origin: 0,
  /** The film's time until the element knows its own. The last picture stands still meanwhile. */
  pendingStart: startAt,
  isLoaded: false,
  /** Nothing more is reported of the source. */
  isOver: film === null,
  isLive: false,
  duration: 0,
  pictureEnd: 0,
  /** Where playback last stood. An element that runs out of media may jump to the duration. */
  reached: 0,
  /** On the element's clock. */
  skippedTo: null as number | null,
  isSoundChecked: false,
  hasFrame: false,
  isBuffering: true,
  reportedBytes: 0,
  /** Bytes a second. */
  reportedRate: -1,
  /** On the page's clock, in milliseconds. */
  metadataAt: 0,
  cues: null as CueList | null,
});

/**
 * The video element and what every way of feeding it has in common: it applies the props for pause, rate, size
 * and sound, and reports what happens as the view's events.
 */
export interface MediaController {
  readonly element: HTMLVideoElement;
  props: VideoProps;
  /** Where the film's own zero lies on the element's clock; above zero for live streams alone. */
  origin: number;
  /** The film's time now. */
  now(): number;
  /** Begins with a new source, at a time of its own: nothing of the last one is reported any more. */
  begin(film: OpenFilm, startAt: number): void;
  /** The element is about to load the same source anew. Until it has, the film's time stands at `time`. */
  restartAt(time: number): void;
  /** Keeps the present picture in sight until the element has loaded anew. */
  holdPicture(): void;
  /** Lets the source go: its picture stands still, and nothing more is reported of it. */
  leave(): void;
  /** The source can play; reported once for each source. Playback that stops well before `pictureEnd` has not ended. */
  loaded(info: { duration?: number; pictureEnd?: number; isLive?: boolean }): void;
  /** The source is given up; reported once for each source. */
  failed(error: VideoFailure): void;
  /** The cues to show from now on; null for none. */
  showCues(cues: CueList | null): void;
  /** Cues came in. */
  cuesChanged(): void;
  /** Where a film that states no length ends at the earliest. One that has stopped before has been cut off. */
  leastEnd(): number;
  /** Moves the element past a hole in the media, which is no seek of anybody's. */
  skipTo(elementTime: number): void;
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
  const sound = createSound(element);
  element.preload = 'auto';
  const ends = new AbortController();
  const holdPicture = createHeldPicture(element, canvas, ends.signal);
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
    // Whoever feeds the element may hold it still before it has run out of data.
    const isHeld = element.playbackRate === 0;
    const now = !element.ended && (isHeld || element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA);
    if (now === state.isBuffering) return;
    state.isBuffering = now;
    emit('onBuffer', { isBuffering: now });
  }

  function play(): void {
    sound.wake();
    element.play().catch((error: unknown) => {
      // Any other refusal only says that a pause or the next source came first.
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

  /** A page out of sight draws nothing, and its browser tells of no frame. */
  const hasPicture = () =>
    state.hasFrame ||
    (document.hidden && state.pendingStart === null && element.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA);

  function bufferedEnd(): number {
    const { buffered, currentTime, readyState } = element;
    if (state.pendingStart !== null) return state.pendingStart + state.origin;
    return bufferedUntil(buffered, currentTime, readyState >= HTMLMediaElement.HAVE_FUTURE_DATA);
  }

  /**
   * Some files state too short a length. The browser finds what follows before it has played to the stated end, where the
   * player would close.
   */
  function growDuration(): void {
    if (state.duration === 0 || state.isLive || state.pendingStart !== null || element.seeking || element.ended) return;
    const time = controller.now();
    // Earlier on, a difference may be one of rounding.
    if (time < state.duration - END_IN_SIGHT_S) return;
    const found = element.duration - state.origin;
    state.duration = Math.max(state.duration, time, Number.isFinite(found) ? found : 0);
  }

  function reportProgress(): void {
    if (!state.film || state.isOver) return;
    growDuration();
    const { bytes, rate, firstByteMs, lastByteAgoMs } = state.film.traffic;
    // Before the source has loaded, progress means that data came: whoever waits for a silent host listens for it.
    if (!state.isLoaded && bytes === state.reportedBytes) return;
    state.reportedBytes = bytes;
    const { seekable } = element;
    const reach =
      state.isLive && seekable.length > 0 ? seekable.end(seekable.length - 1) - state.origin : state.duration;
    emit('onProgress', {
      currentTime: controller.now(),
      playableDuration: bufferedEnd() - state.origin,
      ...(reach > 0 ? { seekableDuration: reach } : {}),
      ...(bytes > 0 ? { dlBps: rate } : {}),
      ...(lastByteAgoMs === undefined ? {} : { lastByteAgoMs }),
      ...(firstByteMs === undefined ? {} : { firstByteMs }),
      hasRenderedFrame: hasPicture(),
      ...(state.isLive ? { isLive: true } : {}),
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

  const isAtEnd = (time: number) => isNearEnd(time, state.pictureEnd || controller.leastEnd());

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
      const time = Math.max(0, element.currentTime - state.origin);
      if (!element.ended) return time;
      // Subtitles or sound may outlast the picture. Whoever waits for the end looks for the duration.
      return isAtEnd(state.reached) ? Math.max(time, state.duration) : state.reached;
    },
    holdPicture,
    restartAt(time) {
      holdPicture();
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
        ...(info.duration ? { duration: info.duration } : {}),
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
    leastEnd: () => (state.film?.traffic.hasLength ? 0 : (controller.props.source.leastSeconds ?? 0)),
    skipTo(elementTime) {
      state.skippedTo = elementTime;
      element.currentTime = elementTime;
    },
    applyProps() {
      const { paused = false, rate = 1, resizeMode, nightMode = false, stereoDownmix = false } = controller.props;
      element.style.objectFit = resizeMode === 'cover' ? 'cover' : 'contain';
      // A rate outside the browser's range is refused with an exception.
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
  // A film that states no duration shows it once it has been read to its end.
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
      // What the element is told by the props is no news, and neither is that it stands at its end or after a failure.
      if (isPlaying() && !element.ended && !element.error && element.paused !== paused) {
        emit('onPausedByDevice', { paused: element.paused });
      }
    });
  }
  // A film that is fed in another way from now on begins anew for the element, which then stands still.
  on('loadeddata', () => {
    if (state.isLoaded && !state.isOver) controller.applyProps();
  });
  on('seeking', () => {
    state.reached = element.currentTime - state.origin;
    const isOwn = state.skippedTo !== null && Math.abs(element.currentTime - state.skippedTo) < 0.01;
    state.skippedTo = null;
    if (isOwn || state.isOver || state.pendingStart !== null) return;
    emit('onSeek', { seekTime: controller.now() });
    reportBuffering();
    // A film that has ended stands still by itself, and goes on from wherever it is taken back to. To play it at its
    // end would begin it anew.
    if (state.isLoaded && element.paused && !controller.props.paused && !element.ended) play();
  });
  for (const name of ['seeked', 'playing', 'pause', 'ratechange'] as const) on(name, drawCues);
  watchLostSeeks(element, ends.signal, () => controller.skipTo(element.currentTime + 0.001));

  setClock();
  return controller;
}
