import type { CueList } from './cues';
import type { OpenFilm } from './film';
import { createSound } from './sound';
import type { EmitVideoEvent, VideoEvents, VideoFailure, VideoWishes } from './videoView';

const PROGRESS_MS = 250;
/** The keys for media would stop the element behind the app's back, and a film that stands still looks like a lost one. */
const MEDIA_KEYS = ['play', 'pause', 'stop', 'seekto', 'seekbackward', 'seekforward'] as const;

/**
 * The video element and what every way of feeding it has in common: it follows the wishes for pause, rate, size
 * and sound, and tells what happens in the app's terms.
 */
export interface Stage {
  readonly element: HTMLVideoElement;
  wishes: VideoWishes;
  /** Where the film's own zero lies on the element's clock; above zero for live streams alone. */
  origin: number;
  /** The film's time now. */
  now(): number;
  /** Begins with a new source, at a time of its own: nothing of the last one is told any more. */
  begin(film: OpenFilm, startAt: number): void;
  /** Lets the source go: its picture stands still, and nothing more is told of it. */
  leave(): void;
  /** The source can play; told once for each beginning. */
  loaded(facts: { duration?: number; isLive?: boolean }): void;
  /** The source is given up; told once for each beginning. */
  failed(error: VideoFailure): void;
  /** The cues to show from now on; null for none. */
  showCues(cues: CueList | null): void;
  /** Cues came in. */
  cuesChanged(): void;
  /** Moves the element past a hole in the media, which is no seek of anybody's. */
  skipTo(elementTime: number): void;
  follow(): void;
  emit: EmitVideoEvent;
  close(): void;
}

export function createStage(element: HTMLVideoElement, emit: EmitVideoEvent, firstWishes: VideoWishes): Stage {
  const sound = createSound(element);
  element.preload = 'auto';
  for (const key of MEDIA_KEYS) navigator.mediaSession?.setActionHandler(key, () => {});
  const ends = new AbortController();
  let film: OpenFilm | null = null;
  let isLoaded = false;
  let isOver = false;
  let isLive = false;
  let duration = 0;
  let hasFrame = false;
  let buffering: boolean | null = null;
  let skippedTo: number | null = null;
  let toldBytes = 0;
  let toldRate = -1;
  let ticks = 0;
  let cues: CueList | null = null;
  let shown = '{}';
  let cueTimer: ReturnType<typeof setTimeout> | undefined;
  let metadataAt = 0;
  // The last source's picture stays, standing still, until the new one knows its own time.
  let pendingStart: number | null = null;

  const on = (name: keyof HTMLMediaElementEventMap, listener: () => void) =>
    element.addEventListener(name, listener, { signal: ends.signal });

  function tellBuffering(): void {
    if (!film || isOver || pendingStart !== null) return;
    const now = !element.ended && element.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
    if (now === buffering) return;
    buffering = now;
    emit('onBuffer', { isBuffering: now });
  }

  function play(): void {
    sound.wake();
    element.play().catch((error: unknown) => {
      if (!(error instanceof DOMException) || error.name !== 'NotAllowedError' || element.muted) return;
      // A browser lets a page that nobody has touched yet play without sound only; the first touch brings it back.
      element.muted = true;
      play();
      const unmute = () => {
        element.muted = false;
        sound.wake();
      };
      document.addEventListener('pointerdown', unmute, { once: true, signal: ends.signal });
      document.addEventListener('keydown', unmute, { once: true, signal: ends.signal });
    });
  }

  function watchFrames(): void {
    const own = film;
    element.requestVideoFrameCallback(() => {
      if (own !== film || hasFrame) return;
      hasFrame = true;
      if (metadataAt > 0) emit('onDecoderInit', { initMs: Math.round(performance.now() - metadataAt) });
      tellProgress();
    });
  }

  function bufferedEnd(): number {
    const { buffered, currentTime } = element;
    if (pendingStart !== null) return pendingStart + stage.origin;
    for (let index = 0; index < buffered.length; index++) {
      if (buffered.start(index) <= currentTime + 0.5 && buffered.end(index) >= currentTime) return buffered.end(index);
    }
    return currentTime;
  }

  function tellProgress(): void {
    if (!film || isOver) return;
    const { bytes, rate, firstByteMs, lastByteAgoMs } = film.traffic;
    // Before the source has loaded, progress means that data came: whoever waits for a silent host listens for it.
    if (!isLoaded && bytes === toldBytes) return;
    toldBytes = bytes;
    const { seekable } = element;
    const reach = isLive && seekable.length > 0 ? seekable.end(seekable.length - 1) - stage.origin : duration;
    emit('onProgress', {
      currentTime: stage.now(),
      playableDuration: bufferedEnd() - stage.origin,
      ...(reach > 0 ? { seekableDuration: reach } : {}),
      ...(bytes > 0 ? { dlBps: rate } : {}),
      ...(lastByteAgoMs === undefined ? {} : { lastByteAgoMs }),
      ...(firstByteMs === undefined ? {} : { firstByteMs }),
      hasRenderedFrame: hasFrame,
      ...(isLive ? { isLive } : {}),
    });
  }

  function drawCues(): void {
    clearTimeout(cueTimer);
    const time = stage.now() - (stage.wishes.subtitleDelayMs ?? 0) / 1000;
    const payload: VideoEvents['onTimedText'] = cues?.at(time) ?? {};
    const text = JSON.stringify(payload);
    if (text !== shown) {
      shown = text;
      emit('onTimedText', payload);
    }
    const wait = ((cues?.nextChange(time) ?? Number.POSITIVE_INFINITY) - time) / element.playbackRate;
    if (!element.paused && wait < 2) cueTimer = setTimeout(drawCues, Math.max(10, wait * 1000));
  }

  const stage: Stage = {
    element,
    emit,
    wishes: firstWishes,
    origin: 0,
    now() {
      const time = pendingStart ?? Math.max(0, element.currentTime - stage.origin);
      // Subtitles or sound may outlast the picture. Whoever waits for the end looks for the duration.
      return element.ended && pendingStart === null ? Math.max(time, duration) : time;
    },
    begin(next, startAt) {
      film = next;
      pendingStart = startAt;
      isLoaded = false;
      isOver = false;
      isLive = false;
      duration = 0;
      hasFrame = false;
      toldBytes = 0;
      toldRate = -1;
      metadataAt = 0;
      buffering = null;
      stage.origin = 0;
      stage.showCues(null);
      watchFrames();
      buffering = true;
      emit('onBuffer', { isBuffering: true });
    },
    leave() {
      isOver = true;
      element.pause();
    },
    loaded(facts) {
      if (isLoaded || isOver) return;
      isLoaded = true;
      isLive = facts.isLive ?? false;
      duration = facts.duration ?? 0;
      emit('onLoad', {
        ...(facts.duration ? { duration: facts.duration } : {}),
        currentTime: stage.now(),
        naturalSize: { width: element.videoWidth, height: element.videoHeight },
        ...(isLive ? { isLive } : {}),
      });
      emit('onAudioOutput', { bitstream: false });
      stage.follow();
      tellProgress();
    },
    failed(error) {
      if (isOver || !film) return;
      stage.leave();
      emit('onPlayerLog', { level: 'error', source: 'player', text: error.errorString });
      emit('onError', { error });
    },
    showCues(next) {
      cues = next;
      drawCues();
    },
    cuesChanged: drawCues,
    skipTo(elementTime) {
      skippedTo = elementTime;
      element.currentTime = elementTime;
    },
    follow() {
      const { paused = false, rate = 1, resizeMode, nightMode = false, stereoDownmix = false } = stage.wishes;
      element.style.objectFit = resizeMode === 'cover' ? 'cover' : 'contain';
      // A rate outside the browser's range is refused with an exception.
      const playable = Math.min(16, Math.max(0.0625, rate));
      element.defaultPlaybackRate = playable;
      element.playbackRate = playable;
      sound.apply({ nightMode, stereoDownmix });
      if (paused && !element.paused) element.pause();
      else if (!paused && element.paused && isLoaded && !isOver && !element.ended) play();
      drawCues();
    },
    close() {
      film = null;
      isOver = true;
      ends.abort();
      clearInterval(clock);
      clearTimeout(cueTimer);
      sound.close();
      for (const key of MEDIA_KEYS) navigator.mediaSession?.setActionHandler(key, null);
      element.removeAttribute('src');
      element.load();
    },
  };

  for (const name of ['waiting', 'canplay', 'playing', 'seeked', 'loadeddata', 'ended'] as const)
    on(name, tellBuffering);
  on('loadedmetadata', () => {
    metadataAt ||= performance.now();
    pendingStart = null;
  });
  // A film that is fed in another way from now on begins anew for the element, which then stands still.
  on('loadeddata', () => {
    if (isLoaded && !isOver) stage.follow();
  });
  on('seeking', () => {
    const isOwn = skippedTo !== null && Math.abs(element.currentTime - skippedTo) < 0.01;
    skippedTo = null;
    if (isOwn || !film || isOver || pendingStart !== null) return;
    emit('onSeek', { seekTime: stage.now() });
    tellBuffering();
    // A film that has ended stands still by itself, and goes on from wherever it is taken back to.
    if (isLoaded && element.paused && !stage.wishes.paused) play();
  });
  for (const name of ['timeupdate', 'seeked', 'playing', 'pause', 'ratechange'] as const) on(name, drawCues);

  const clock = setInterval(() => {
    tellProgress();
    if (!film || isOver || ++ticks % 4 !== 0) return;
    const { rate } = film.traffic;
    if (rate > 0 || toldRate > 0) emit('onBandwidthUpdate', { bitrate: rate * 8 });
    toldRate = rate;
  }, PROGRESS_MS);
  return stage;
}
