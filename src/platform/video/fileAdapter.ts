import { type CueTimes, type FilmContents, hasTextApart } from '../../../device/films/wire';
import type { SourceAdapter } from './adapter';
import { CueList, readEvent } from './cues';
import { containerFailure, decoderFailure, decodingFailure, type Engine, hostFailure } from './failures';
import { Feed } from './feed';
import type { OpenFilm } from './film';
import { bestVideo, canPlayAudio, canPlayVideo, isBareDolbyVision, planFeed } from './formats';
import type { MediaController } from './mediaController';
import { chooseAudio, chooseText, listAudio, listText } from './tracks';
import type { VideoFailure } from './videoView';

/** The first engine waits no longer than this for the probe of the file once the browser can play it. */
const PROBE_WAIT_MS = 3000;

/** Who seeks into a cue misses nothing that began so long before. */
const LONGEST_CUE_MS = 30_000;

/** Containers that go on for ever when they tell no duration. */
const ENDLESS = /^(hls|dash|mpegts)/;

const canBeFed = (type: string) => MediaSource.isTypeSupported(type);
const canDecode = (type: string) => canBeFed(type) || document.createElement('video').canPlayType(type) !== '';

/**
 * Plays one file. The first engine ("exo") leaves it to the browser, and has the companion repack it only for another
 * audio track, a text track or a container that the browser doesn't know; the second ("mpv") has the companion
 * prepare every file, and convert what the browser can't decode.
 */
export function playFile(controller: MediaController, film: OpenFilm, engine: Engine, startAt: number): SourceAdapter {
  const { element } = controller;
  const ends = new AbortController();
  const texts = new Map<number, CueList>();
  const readApart = new Set<number>();
  let contents: FilmContents | null = null;
  let feed: Feed | null = null;
  let playing = '';
  /** From where the feed reads, and whose cues of before that moment have been caught up with. */
  let readFrom = 0;
  let caughtUp = '';
  /** Where somebody wants to go before there is a picture. */
  let pendingSeek: number | null = null;

  const fail = async (explain: (traffic: OpenFilm['traffic']) => VideoFailure) => {
    const traffic = await film.askTraffic();
    if (!ends.signal.aborted) controller.failed(explain(traffic));
  };

  /** What the browser takes out of the file when it is left alone with it. */
  const ownAudio = (within: FilmContents) => within.audio.findIndex((track) => canPlayAudio(track, canDecode));

  function requestedAudio(within: FilmContents): number {
    const selection = controller.props.selectedAudioTrack;
    const chosen = chooseAudio(within.audio, selection);
    const track = within.audio[chosen];
    if (engine === 'mpv' || !track || selection?.type === 'index' || canPlayAudio(track, canDecode)) return chosen;
    const playable = ownAudio(within);
    return playable === -1 ? chosen : playable;
  }

  function applyTracks(at: number): void {
    if (!contents || ends.signal.aborted) return;
    const audioIndex = requestedAudio(contents);
    const audio = contents.audio[audioIndex];
    const textIndex = chooseText(contents.text, controller.props.selectedTextTrack);
    const text = contents.text[textIndex];
    if (engine === 'exo') {
      const video = bestVideo(contents);
      const missing =
        video && !canPlayVideo(video, canDecode)
          ? decoderFailure('video', isBareDolbyVision(video) ? 'dolby-vision' : video.codec)
          : audio && !canPlayAudio(audio, canDecode)
            ? decoderFailure('audio', audio.codec)
            : null;
      if (missing) {
        controller.failed(missing);
        return;
      }
      const isEnough = audioIndex === ownAudio(contents) && !text && feed === null && element.error === null;
      if (isEnough) return;
    }
    controller.showCues(text && !text.isBitmap ? (texts.get(text.stream) ?? null) : null);
    // Those of an HLS film come whole from wherever they are begun, and that can take a while.
    const textFrom = contents.container === 'hls' ? at : 0;
    if (text && !text.isBitmap && hasTextApart(contents)) readWhole(text.stream, textFrom);
    catchUp();
    const burnt = engine === 'mpv' && text?.isBitmap ? text.stream : undefined;
    const plan = planFeed(contents, audio, burnt, canBeFed);
    if (burnt !== undefined) plan.request.burnDelayMs = controller.props.subtitleDelayMs ?? 0;
    const wanted = JSON.stringify(plan);
    if (wanted === playing) return;
    playing = wanted;
    if (!feed) {
      const isLive = !contents.duration && ENDLESS.test(contents.container);
      feed = new Feed(controller, film, contents.duration, isLive, {
        begins(from) {
          readFrom = from;
          catchUp();
        },
        message(message) {
          if (message.kind === 'cue') texts.get(message.stream)?.addLine(message.line);
          if (message.kind === 'cue' && message.line.startsWith('Dialogue:')) controller.cuesChanged();
          if (message.kind === 'log')
            controller.emit('onPlayerLog', { level: 'error', source: 'ffmpeg', text: message.text });
        },
        brokeOff: () => fail((traffic) => hostFailure(engine, traffic) ?? containerFailure(engine, traffic)),
      });
      // The first engine has already reported where it began.
      if (at > 0 && engine === 'exo') controller.skipTo(at);
      else if (at > 0) element.currentTime = at;
    }
    feed.play(plan, at);
  }

  async function readWhole(stream: number, from: number): Promise<void> {
    if (readApart.has(stream)) return;
    readApart.add(stream);
    try {
      for await (const line of film.text(stream, from, ends.signal)) {
        texts.get(stream)?.addLine(line.trimEnd());
        controller.cuesChanged();
      }
    } catch {
      // The film plays on without the rest of them.
    }
  }

  /** A cue that shows where the feed begins, but began before, is not in what the feed reads; the file's index tells of it. */
  async function catchUp(): Promise<void> {
    const index = chooseText(contents?.text ?? [], controller.props.selectedTextTrack);
    const track = contents?.text[index];
    const cues = track && texts.get(track.stream);
    const wanted = `${index} ${readFrom}`;
    if (!track || !cues || track.isBitmap || readFrom === 0 || wanted === caughtUp) return;
    caughtUp = wanted;
    const at = readFrom * 1000;
    const { starts = [], durations = [] } = (await film.cueTimes().catch(() => []))[index] ?? {};
    const recent = starts.filter((start) => start > at - LONGEST_CUE_MS && start < at);
    const first = recent.find((start) => start + durations[starts.indexOf(start)]! > at);
    if (first === undefined || wanted !== caughtUp || ends.signal.aborted) return;
    let missing = recent.filter((start) => start >= first).length;
    try {
      for await (const line of film.text(track.stream, first / 1000, ends.signal)) {
        cues.addLine(line.trimEnd());
        controller.cuesChanged();
        const { start = 0 } = readEvent(line.trimEnd(), false) ?? {};
        // The file's own times are finer than those of the lines.
        if (start * 1000 > first - 20) missing--;
        if (missing === 0 || wanted !== caughtUp) return;
      }
    } catch {
      // The next cue comes with the feed.
    }
  }

  function reportTracks(found: FilmContents): void {
    const text = chooseText(found.text, controller.props.selectedTextTrack);
    for (const track of found.text)
      texts.set(track.stream, new CueList(track.codec === 'ass' || track.codec === 'ssa'));
    const isSupported = (index: number) => engine === 'mpv' || canPlayAudio(found.audio[index]!, canDecode);
    controller.emit('onAudioTracks', { audioTracks: listAudio(found, requestedAudio(found), isSupported) });
    controller.emit('onTextTracks', { textTracks: listText(found, text, engine === 'mpv') });
    controller.emit('onChapters', { chapters: found.chapters });
    if (engine === 'exo' && found.text.some((track) => !track.isBitmap)) film.cueTimes().then(reportCueTimes, () => {});
  }

  function reportCueTimes(times: (CueTimes | null)[]): void {
    const tracks = times.flatMap((known, index) => (known ? [{ index, ...known }] : []));
    if (tracks.length > 0 && !ends.signal.aborted) controller.emit('onSubtitleCueTimes', { tracks });
  }

  const probe = film.canConvert
    ? film.contents().then(
        (found) => {
          if (ends.signal.aborted) return;
          contents = found;
          reportTracks(found);
          applyTracks(pendingSeek ?? controller.now());
        },
        (error: Error) => {
          if (engine === 'exo' || ends.signal.aborted) return;
          if (/ENOENT|EACCES/.test(error.message)) controller.failed(startFailure('MPV_INIT_FAILED'));
          else fail((traffic) => hostFailure(engine, traffic) ?? containerFailure(engine, traffic));
        },
      )
    : Promise.resolve();

  function reportLoaded(): void {
    if (ends.signal.aborted || element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
    const known = contents?.duration ?? element.duration;
    controller.loaded(
      Number.isFinite(known) ? { duration: known } : { isLive: contents !== null && !contents.duration },
    );
  }

  element.addEventListener(
    'loadeddata',
    () => {
      // What the probe finds can still call for another way to play, or end in a failure; both come before the picture.
      const enough = new Promise((resolve) => setTimeout(resolve, PROBE_WAIT_MS));
      Promise.race([probe, enough]).then(reportLoaded);
    },
    { signal: ends.signal },
  );
  async function onElementError(): Promise<void> {
    const message = element.error?.message ?? '';
    if (feed) return fail(() => decodingFailure(message));
    const traffic = await film.askTraffic();
    const host = hostFailure(engine, traffic);
    if (host) return fail(() => host);
    await probe;
    if (ends.signal.aborted || feed) return;
    // The browser doesn't know the container, or gave up on the file; the companion repacks what it can read.
    if (contents) applyTracks(controller.now());
    else fail(() => containerFailure(engine, traffic));
  }
  element.addEventListener('error', () => void onElementError(), { signal: ends.signal });

  if (engine === 'exo') {
    element.src = film.address;
    if (startAt > 0) element.currentTime = startAt;
  } else if (!film.canConvert) controller.failed(startFailure('MPV_UNAVAILABLE'));

  return {
    seek(time) {
      if (feed) feed.seek(time);
      else if (engine === 'exo') element.currentTime = time;
      else pendingSeek = time;
    },
    seekToLive() {
      const { seekable } = element;
      if (feed) feed.seekToLive();
      else if (seekable.length > 0) element.currentTime = Math.max(0, seekable.end(seekable.length - 1) - 1);
    },
    applyTracks: () => applyTracks(controller.now()),
    close() {
      ends.abort();
      feed?.close();
    },
  };
}

function startFailure(code: 'MPV_UNAVAILABLE' | 'MPV_INIT_FAILED'): VideoFailure {
  return { errorCode: code, errorString: code };
}
