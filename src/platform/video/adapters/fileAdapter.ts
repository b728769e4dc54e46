import {
  bestVideo,
  type CueTimes,
  type FilmContents,
  type FilmTraffic,
  isEndless,
} from '../../../../device/films/wire';
import {
  connectionFailure,
  containerFailure,
  decodingFailure,
  type EngineName,
  hostFailure,
  missingDecoderFailure,
  slowFailure,
  startFailure,
  stoppedFailure,
} from '../failures';
import type { MediaController } from '../mediaController';
import { isNearEnd } from '../playbackChecks';
import { chooseAudio, chooseText, listAudio, listText } from '../tracks';
import type { VideoFailure } from '../videoView';
import type { SourceAdapter } from './adapter';
import { Feed } from './feed';
import { FileCues } from './fileCues';
import type { OpenFilm, UnreadableFilmError } from './film';
import { browserDecodes, canPlayNatively, hasTimestampOffset, LATE_SOUND_S, planFeed } from './formats';

/** Longest wait for the probe's result once the browser can play the file. */
const PROBE_WAIT_MS = 3000;
const SEEK_CHECK_MS = 100;
/** A feed that breaks off is restarted, unless the last one broke off within this many seconds of the same position. */
const RESTART_DISTANCE_S = 10;
/**
 * A stream that ends within this many seconds counts as live, even if a new request returns the same data: a live
 * channel may repeat its last seconds.
 */
const MIN_RECORDING_S = 30;

/**
 * Plays one file with the requested tracks. The first engine ("exo") lets the browser play the file. It uses a feed
 * from the companion only for another audio track, a text track or a file that the browser can't handle alone, and
 * fails if the browser can't decode the picture or the requested sound. The second ("mpv") always uses a feed, in which
 * the companion converts what the browser can't decode.
 */
export function playFile(
  controller: MediaController,
  film: OpenFilm,
  engine: EngineName,
  startAt: number,
): SourceAdapter {
  const { element } = controller;
  const ends = new AbortController();
  let probed: { contents: FilmContents; texts: FileCues } | null = null;
  let feed: Feed | null = null;
  /** Each method is the fallback for the one before, and there is no way back. */
  let method: 'browser' | 'copy' | 'convert' = engine === 'exo' ? 'browser' : 'copy';
  /** The start position or the last seek. Until the browser has loaded the file, its `currentTime` is meaningless. */
  let requestedTime = startAt;
  /** The film may have played since then: when the last seek was requested, plus how long it waited for the host. */
  let mayPlaySince = performance.now();
  // Adds nothing while the page is blocked, since it can't tell then whether the seek is still running.
  const seekClock = setInterval(() => {
    if (element.seeking) mayPlaySince += SEEK_CHECK_MS;
  }, SEEK_CHECK_MS);
  let hasLoaded = false;
  /** Whether the video is converted at half size, because full size was too slow. */
  let isHalved = false;
  let appliedPlan = '';
  let brokeOffAt = Number.NEGATIVE_INFINITY;

  const fail = async (explain: (traffic: FilmTraffic) => VideoFailure) => {
    const traffic = await film.fetchTraffic();
    if (!ends.signal.aborted) controller.failed(hostFailure(engine, traffic) ?? explain(traffic));
  };

  const requestedAudio = ({ audio }: FilmContents) => chooseAudio(audio, controller.props.selectedAudioTrack);

  function applyTracks(): void {
    if (!probed || ends.signal.aborted) return;
    const { contents, texts } = probed;
    const isOwnTime = method !== 'browser' || (hasLoaded && !hasTimestampOffset(contents));
    const at = isOwnTime ? controller.now() : requestedTime;
    const audioIndex = requestedAudio(contents);
    const audio = contents.audio[audioIndex];
    const textIndex = chooseText(contents.text, controller.props.selectedTextTrack);
    const text = contents.text[textIndex];
    const missing = engine === 'exo' && missingDecoderFailure(bestVideo(contents.video), audio, browserDecodes);
    if (missing) {
      controller.failed(missing);
      return;
    }
    const isPlain = !text && canPlayNatively(contents, audioIndex) && !(hasLoaded && misjudgesLength());
    if (method === 'browser' && isPlain) return;
    if (method === 'browser') method = 'copy';
    texts.select(textIndex, at);
    const burn = engine === 'mpv' && text?.isBitmap ? text.stream : undefined;
    const canCopy = (type: string) => method === 'copy' && MediaSource.isTypeSupported(type);
    const plan = planFeed(contents, audio, burn, canCopy);
    if (burn !== undefined) plan.request.burnDelayMs = controller.props.subtitleDelayMs ?? 0;
    if (isHalved) plan.request.isHalved = true;
    if (JSON.stringify(plan) === appliedPlan) return;
    appliedPlan = JSON.stringify(plan);
    if (!feed) {
      controller.restartAt(at);
      feed = new Feed(controller, film, contents, {
        begins: (from) => texts.feedBegins(from),
        message(message) {
          if (message.kind === 'cue') texts.add(message);
          if (message.kind === 'log') log('ffmpeg', message.text);
        },
        beginsLate: onDecodingFault,
        fallsBehind({ request }) {
          if (!isHalved) {
            isHalved = true;
            applyTracks();
            // A slow conversion is a failure, unless it draws a subtitle into the picture: it may be fast enough once
            // the user turns the subtitle off.
          } else if (request.burn === undefined) controller.failed(slowFailure());
        },
        soundBegins(from) {
          const late = contents.audio[requestedAudio(contents)];
          if (late) late.start = from;
          applyTracks();
        },
        brokeOff: onBrokenFeed,
        disconnected: onDisconnected,
      });
    }
    feed.play(plan, at);
  }

  const log = (source: string, text: string) => controller.emit('onPlayerLog', { level: 'error', source, text });

  /**
   * Continues from the current position with a new feed, since an element that has failed accepts no more data of the
   * old feed.
   */
  function restart(next: 'copy' | 'convert'): void {
    if (method === 'browser' && !hasLoaded) controller.restartAt(requestedTime);
    method = next;
    feed?.close();
    feed = null;
    appliedPlan = '';
    applyTracks();
  }

  function onDecodingFault(): void {
    if (method === 'browser') restart('copy');
    else if (method === 'copy' && engine === 'mpv') restart('convert');
    else controller.failed(decodingFailure());
  }

  async function onDisconnected(): Promise<void> {
    const isRecording = controller.now() > MIN_RECORDING_S && (await film.returnsSameStart());
    if (ends.signal.aborted) return;
    if (!isRecording) return controller.failed(connectionFailure(engine, 'reset'));
    controller.leave();
    controller.emit('onEnd', {});
  }

  async function onBrokenFeed(): Promise<void> {
    const broken = feed;
    const host = hostFailure(engine, await film.fetchTraffic());
    // Many live channels allow a single connection, which the next feed needs. So they aren't probed again.
    const isReadable = !host && (probed?.contents.isLive || (await film.isReadable(hasLoaded)));
    if (ends.signal.aborted || feed !== broken) return;
    const isRepeated = Math.abs(controller.now() - brokeOffAt) < RESTART_DISTANCE_S;
    brokeOffAt = controller.now();
    if (host) controller.failed(host);
    else if (!isReadable) fail((traffic) => containerFailure(engine, traffic));
    else if (!isRepeated) restart(method === 'convert' ? 'convert' : 'copy');
    else if (method === 'copy' && engine === 'mpv') restart('convert');
    else controller.failed(stoppedFailure(engine));
  }

  function reportTracks(contents: FilmContents): void {
    const text = chooseText(contents.text, controller.props.selectedTextTrack);
    controller.emit('onAudioTracks', { audioTracks: listAudio(contents, requestedAudio(contents)) });
    controller.emit('onTextTracks', { textTracks: listText(contents, text, engine === 'mpv') });
    controller.emit('onChapters', { chapters: contents.chapters });
    // Cue times are only needed to align external subtitles, so a failure is ignored.
    if (engine === 'exo' && contents.text.some((track) => !track.isBitmap))
      film.cueTimes().then(reportCueTimes, () => {});
  }

  function reportCueTimes(times: (CueTimes | null)[]): void {
    const tracks = times.flatMap((trackTimes, index) => (trackTimes ? [{ index, ...trackTimes }] : []));
    if (tracks.length > 0 && !ends.signal.aborted) controller.emit('onSubtitleCueTimes', { tracks });
  }

  function onProbed(contents: FilmContents): void {
    if (ends.signal.aborted) return;
    if (contents.video.length + contents.audio.length === 0)
      return void fail((traffic) => containerFailure(engine, traffic));
    probed = { contents, texts: new FileCues(controller, film, contents, ends.signal) };
    reportTracks(contents);
    applyTracks();
  }

  function onProbeFailure({ reason }: UnreadableFilmError): void {
    if (engine === 'exo' || ends.signal.aborted) return;
    if (reason === 'noProgram') controller.failed(startFailure('MPV_INIT_FAILED'));
    else fail((traffic) => (reason === 'crashed' ? stoppedFailure(engine) : containerFailure(engine, traffic)));
  }

  const probe = film.canConvert ? film.contents().then(onProbed, onProbeFailure) : Promise.resolve();
  let ownProbe: Promise<void> | undefined;

  /** Browsers seek only if the host supports range requests, and WebKitGTK sometimes only within what has played. */
  function cannotSeek(): boolean {
    if (method !== 'browser' || !probed) return false;
    const end = element.seekable.length > 0 ? element.seekable.end(0) : 0;
    return end === 0 || !isNearEnd(end, probed.contents.duration ?? end);
  }

  /** WebKitGTK sometimes takes the loaded part of a file for the whole film. */
  function misjudgesLength(): boolean {
    const duration = probed?.contents.duration;
    return method === 'browser' && duration !== undefined && !isNearEnd(element.duration, duration);
  }

  async function onLoadedData(): Promise<void> {
    // The browser skips the beginning of some Matroska files, up to the start of their sound.
    // On a busy computer, this runs late, when the film has already played on.
    const playedS = element.paused ? 0 : ((performance.now() - mayPlaySince) / 1000) * element.playbackRate;
    const hasJumpedAhead = method === 'browser' && element.currentTime > requestedTime + playedS + LATE_SOUND_S;
    // The probe may lead to another method or to a failure. Both should happen before a picture is shown.
    await Promise.race([probe, new Promise((resolve) => setTimeout(resolve, PROBE_WAIT_MS))]);
    if (ends.signal.aborted || element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
    if (hasJumpedAhead && method === 'browser' && probed) {
      controller.restartAt(requestedTime);
      return restart('copy');
    }
    if (!hasLoaded && misjudgesLength()) {
      // The contents may be those of another file, to which the link led when the film was last open.
      ownProbe ??= film.ownContents().then(onProbed, () => {});
      await ownProbe;
      if (ends.signal.aborted || element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
    }
    if (hasLoaded) return;
    if ((requestedTime > 0 && cannotSeek()) || misjudgesLength()) return restart('copy');
    // Firefox loads the film's first frame before it seeks to the start position. `seeked` calls this function again.
    if (element.seeking) return;
    hasLoaded = true;
    const contents = probed?.contents;
    const duration = contents?.duration ?? element.duration;
    if (contents && isEndless(contents)) controller.loaded({ isLive: true, pictureEnd: Number.POSITIVE_INFINITY });
    else if (!Number.isFinite(duration)) controller.loaded({ isLive: contents?.isLive });
    else controller.loaded({ duration, pictureEnd: (contents && bestVideo(contents.video)?.end) ?? duration });
  }

  async function onElementError(): Promise<void> {
    log('browser', element.error?.message ?? '');
    if (feed) return onDecodingFault();
    const host = hostFailure(engine, await film.fetchTraffic());
    if (!host) await probe;
    const isReadable = !host && probed && (await film.isReadable(hasLoaded));
    if (ends.signal.aborted || feed) return;
    // The browser doesn't know the container, or gave up on the file. The companion can repack it.
    if (isReadable) restart('copy');
    else fail((traffic) => containerFailure(engine, traffic));
  }

  // Extensions and the browser's own controls seek the element directly, which must not look like a jump ahead.
  const onSeeking = ({ timeStamp }: Event) => {
    if (!hasLoaded || method !== 'browser') return;
    requestedTime = element.currentTime;
    // On a busy page, this runs late, when the film has already played on.
    mayPlaySince = timeStamp;
  };
  element.addEventListener('seeking', onSeeking, { signal: ends.signal });
  // A seek right after `loadeddata` discards that data again, so `seeked` counts too.
  for (const name of ['loadeddata', 'seeked'])
    element.addEventListener(name, () => void onLoadedData(), { signal: ends.signal });
  element.addEventListener('error', () => void onElementError(), { signal: ends.signal });
  const requestInBrowser = () => {
    if (method !== 'browser' || ends.signal.aborted) return;
    element.src = film.address;
    if (startAt > 0) element.currentTime = startAt;
  };
  // Many live TV hosts allow one connection, and the browser would hold it for seconds before it gives up.
  if (controller.props.source.isListedAsChannel) probe.then(requestInBrowser);
  else requestInBrowser();
  if (engine === 'mpv' && !film.canConvert) controller.failed(startFailure('MPV_UNAVAILABLE'));

  return {
    seek(time) {
      requestedTime = time;
      mayPlaySince = performance.now();
      probed?.texts.readSeparately(time);
      if (feed) feed.seek(time);
      else if (engine === 'mpv') controller.restartAt(time);
      else if (element.readyState > HTMLMediaElement.HAVE_NOTHING && cannotSeek()) {
        controller.restartAt(time);
        controller.emit('onSeek', { seekTime: time });
        restart('copy');
      } else element.currentTime = time;
      if (element.readyState === HTMLMediaElement.HAVE_NOTHING) controller.restartAt(time);
    },
    seekToLive() {
      const { seekable } = element;
      if (feed) feed.seekToLive();
      else if (seekable.length > 0) {
        requestedTime = Math.max(0, seekable.end(seekable.length - 1) - 1);
        element.currentTime = requestedTime;
      }
    },
    applyTracks,
    async recover(fault) {
      await probe;
      if (ends.signal.aborted) return;
      if (fault === 'silent') {
        const sound = probed?.contents.audio[requestedAudio(probed.contents)];
        if (sound && controller.now() < (sound.end ?? Number.POSITIVE_INFINITY)) onDecodingFault();
      } else if (probed && isEndless(probed.contents)) onDisconnected();
      else if (feed) onBrokenFeed();
      else if (probed) restart('copy');
      else fail(() => stoppedFailure(engine));
    },
    close() {
      ends.abort();
      clearInterval(seekClock);
      feed?.close();
    },
  };
}
