import type shaka from 'shaka-player/dist/shaka-player.compiled-es2021.js';
import { bestVideo, SUBTITLE_ATTEMPT } from '../../../../device/films/wire';
import { CueList } from '../cues';
import {
  connectionFailure,
  containerFailure,
  decoderFailure,
  decodingFailure,
  hostFailure,
  missingDecoderFailure,
  playlistFailure,
  stoppedFailure,
} from '../failures';
import type { MediaController } from '../mediaController';
import { chooseAudio, chooseText, primaryLanguage } from '../tracks';
import type { VideoFailure } from '../videoView';
import type { SourceAdapter } from './adapter';
import type { OpenFilm } from './film';
import { browserDecodes } from './formats';

const TYPES = { hls: 'application/x-mpegurl', dash: 'application/dash+xml' };
/** Shaka Player's error code for a stream in which the browser can't decode anything. */
const NOTHING_DECODABLE = 4032;
/** Shaka Player's error code for a request that timed out. */
const TIMED_OUT = 1003;
const CATEGORY = { network: 1, media: 3, drm: 6 };
/** Playback fails if video starts with this many seconds without a key frame. */
const KEY_FRAME_DUE_S = 10;
/** A seek goes no closer to the end than this. At the very end there is no new frame, so the old one would stay. */
const LAST_PICTURE_S = 0.2;
/** Browsers play a film whose buffer begins this much later than its position. */
const START_GAP_S = 0.1;
/** A film that waits for data this close to its end has ended. */
const END_GAP_S = 0.5;
/**
 * A live stream that gets no media for this long is reopened. Meanwhile Shaka Player moves the position along with the
 * clock, which looks like playback.
 */
const STARVED_MS = 20_000;
const SOUND_FORMAT = /^(mp4a|[ae]c-[34]|opus|flac|dts|mha|mhm)/i;
const HARD_OF_HEARING = /caption|hard.of.hearing/i;

/** Plays HLS and DASH streams with Shaka Player. */
export function playAdaptive(
  controller: MediaController,
  film: OpenFilm,
  type: 'hls' | 'dash',
  startAt: number,
): SourceAdapter {
  const { element } = controller;
  const cues = new CueList();
  let player: shaka.Player | null = null;
  let isClosed = false;
  let hasLoaded = false;
  let starved: ReturnType<typeof setTimeout> | undefined;
  let audio: shaka.extern.AudioTrack[] = [];
  let text: shaka.extern.TextTrack[] = [];

  async function start(): Promise<void> {
    const { default: library } = await import('shaka-player/dist/shaka-player.compiled-es2021.js');
    if (isClosed) return;
    library.polyfill.installAll();
    keepSoundInStep(library.transmuxer);
    const own = new library.Player();
    player = own;
    await own.attach(element);
    const { maxBufferMs = 60_000 } = controller.props.bufferConfig ?? {};
    const { selectedAudioTrack: requested } = controller.props;
    own.configure({
      preferredAudio:
        requested?.type === 'language' ? [{ language: primaryLanguage(String(requested.value)) ?? '' }] : [],
      // Without a subtitle file, the film plays on.
      streaming: {
        bufferingGoal: maxBufferMs / 1000,
        rebufferingGoal: 1,
        bufferBehind: 30,
        ignoreTextStreamFailures: true,
      },
      // Determines the first choice of quality. After that, the measured bandwidth counts.
      abr: { defaultBandwidthEstimate: 8_000_000 },
      // Shaka Player looks for captions in the first segment. A media server would convert it just for that, and then
      // start again at `startAt`.
      manifest: {
        hls: {
          ignoreTextStreamFailures: true,
          disableClosedCaptionsDetection: startAt > 0 && controller.props.source.hasNoCaptions,
        },
      },
      textDisplayFactory: (_player: unknown) => displayer(),
    });
    own.getNetworkingEngine()?.registerRequestFilter((_type, request, context) => {
      if (context?.stream?.mimeType === 'text/vtt') request.headers[SUBTITLE_ATTEMPT] = String(request.attempt);
    });
    own.addEventListener('error', (event) => reportFailure((event as unknown as { detail: shaka.util.Error }).detail));
    own.addEventListener('buffering', (event) => {
      clearTimeout(starved);
      if (!(event as unknown as { buffering: boolean }).buffering || !hasLoaded || !own.isLive()) return;
      starved = setTimeout(() => !isClosed && controller.failed(connectionFailure('exo', 'timeout')), STARVED_MS);
    });
    let droppedSeconds = 0;
    own.addEventListener('segmentappended', (event) => {
      const { contentType, start, end } = event as unknown as { contentType: string; start: number; end: number };
      if (isClosed || contentType !== 'video') return;
      skipToSound();
      // The browser silently drops video without a key frame before it, and Shaka Player doesn't notice.
      droppedSeconds = own.getBufferedInfo().video.length > 0 ? 0 : droppedSeconds + end - start;
      if (droppedSeconds >= KEY_FRAME_DUE_S) controller.failed(decodingFailure());
    });
    own.addEventListener('streaming', () => {
      text = own.getTextTracks();
      const first = text[Math.max(0, requestedText())];
      // Loads a text track even if none is shown. Without one, Shaka Player ignores the offset of subtitle times in the
      // video segments, and a track selected after the last segment would stay empty.
      if (first) own.configure({ preferredText: [{ language: first.language, forced: first.forced }] });
    });
    await own.load(film.playlistAddress, startAt > 0 ? startAt : null, TYPES[type]);
    if (isClosed) return;
    audio = own.getAudioTracks();
    text = own.getTextTracks();
    applyAudio();
    applyText();
    reportCueTimes();
    const isLive = own.isLive();
    if (!isLive) element.addEventListener('waiting', endAtGap);
    if (isLive) controller.origin = own.seekRange().start;
    reportTracks();
    const ready = async () => {
      // Without a picture, checks whether the film has video: Shaka Player ignores video in an unknown format.
      const contents = element.videoWidth === 0 ? await probe() : null;
      const picture = contents && bestVideo(contents.video);
      if (isClosed) return;
      hasLoaded = true;
      if (picture) controller.failed(decoderFailure('video', picture.codec));
      else controller.loaded(isLive ? { isLive } : { duration: element.duration });
    };
    if (element.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) ready();
    else element.addEventListener('loadeddata', ready, { once: true });
  }

  /** The part of the film before its first sound, in the element's time. */
  let silence = { from: 0, to: 0 };

  /**
   * Starts a film at its first sound if that begins late. Otherwise it would never open, since Shaka Player only skips
   * such a gap during playback.
   */
  function skipToSound(): void {
    const { buffered, currentTime, readyState } = element;
    if (hasLoaded || readyState !== HTMLMediaElement.HAVE_METADATA || buffered.length === 0) return;
    // Shaka Player moves the element to `startAt` only after its `readyState` has changed.
    const from = Math.max(currentTime, startAt);
    if (buffered.start(0) <= from + START_GAP_S) return;
    silence = { from, to: buffered.start(0) };
    controller.skipGap(silence);
  }

  /** A transcode's last segment may begin after the end of the film. Shaka Player doesn't jump there, but waits forever. */
  function endAtGap(): void {
    if (element.seeking || !player || player.seekRange().end - element.currentTime > END_GAP_S) return;
    element.currentTime = element.duration;
  }

  function displayer(): shaka.extern.TextDisplayer {
    return {
      configure: () => {},
      append(added) {
        for (const cue of added.flatMap(withoutContainers)) {
          const isPercent = cue.lineInterpretation === 1;
          const atTop = cue.line !== null && cue.line >= 0 && cue.line < (isPercent ? 50 : 8);
          cues.add({
            start: cue.startTime - controller.origin,
            end: cue.endTime - controller.origin,
            text: textOf(cue).trim(),
            atTop,
          });
        }
        controller.cuesChanged();
        reportCueTimes();
      },
      remove: () => true,
      isTextVisible: () => true,
      setTextVisibility: () => {},
      setTextLanguage: () => {},
      destroy: async () => {},
    };
  }

  const choiceOf = ({ language, primary }: shaka.extern.AudioTrack | shaka.extern.TextTrack) => ({
    language,
    isDefault: primary,
  });
  const requestedAudio = () => chooseAudio(audio.map(choiceOf), controller.props.selectedAudioTrack);
  const requestedText = () => chooseText(text.map(choiceOf), controller.props.selectedTextTrack);

  let activeAudio: number | undefined;
  function applyAudio(): void {
    activeAudio ??= audio.findIndex((track) => track.active);
    const index = requestedAudio();
    if (index === activeAudio || !audio[index]) return;
    activeAudio = index;
    player?.selectAudioTrack(audio[index]);
  }

  let loadedText: number | undefined;
  function applyText(): void {
    loadedText ??= text.findIndex((track) => track.active);
    const index = requestedText();
    if (index !== -1 && index !== loadedText) {
      loadedText = index;
      reportedCues = 0;
      cues.clear();
      // Otherwise Shaka Player would continue with the previous subtitle if the new one is missing.
      player?.selectTextTrack(null);
      player?.selectTextTrack(text[index]);
    }
    controller.showCues(index === -1 ? null : cues);
  }

  function reportTracks(): void {
    const common = (track: shaka.extern.AudioTrack | shaka.extern.TextTrack, index: number) => ({
      index,
      language: track.language === 'und' ? undefined : track.language || undefined,
      title: track.label || undefined,
      supported: true,
      isDefault: track.primary,
      isHearingImpaired: HARD_OF_HEARING.test([track.accessibilityPurpose, ...track.roles].join(' ')),
    });
    const [audioNow, textNow] = [requestedAudio(), requestedText()];
    controller.emit('onAudioTracks', {
      audioTracks: audio.map((track, index) => ({
        ...common(track, index),
        selected: index === audioNow,
        isForced: false,
      })),
    });
    controller.emit('onTextTracks', {
      textTracks: text.map((track, index) => ({
        ...common(track, index),
        selected: index === textNow,
        isForced: track.forced,
        isBitmap: false,
      })),
    });
  }

  /** Subtitles arrive in segments. Their times are reported again whenever the number of known cues has doubled. */
  let reportedCues = 0;
  function reportCueTimes(): void {
    const { starts, durations } = cues.times();
    if (loadedText === undefined || starts.length < reportedCues * 2 || starts.length === 0) return;
    reportedCues = starts.length;
    controller.emit('onSubtitleCueTimes', { tracks: [{ index: loadedText, starts, durations }] });
  }

  /**
   * Whether playback continues despite the error. Shaka Player recovers from errors of severity 1. In a live stream, it
   * repeats failed requests forever, so a network error only matters once the buffer is used up.
   */
  const recovers = ({ category, severity }: shaka.util.Error) =>
    category === CATEGORY.network && hasLoaded && player?.isLive() ? !player.isBuffering() : severity === 1;

  /**
   * Retries a film's failed request while the film plays from its buffer: after 1 to 10 seconds, the sooner the less is
   * buffered. Returns false if it doesn't retry. Statuses below 429 may mean an expired link, which must be replaced.
   */
  function retryWhileBuffered({ category, data: [, status] }: shaka.util.Error): boolean {
    const isRefused = status >= 400 && status < 429;
    if (category !== CATEGORY.network || !hasLoaded || isRefused || !player || player.isBuffering()) return false;
    return player.retryStreaming(1 + 9 * player.getBufferFullness());
  }

  /** Returns the subtitle whose HLS playlist has failed. The film plays on without it. */
  const failedSubtitle = ({ category, data }: shaka.util.Error) =>
    type === 'hls' && category === CATEGORY.network
      ? player?.getTextTracks().find(({ originalTextId }) => originalTextId && data[0]?.endsWith(originalTextId))
      : undefined;

  async function reportFailure(error: shaka.util.Error): Promise<void> {
    if (isClosed) return;
    const subtitle = failedSubtitle(error);
    // Shaka Player buffers little more video than subtitles, so a missing one would leave the film almost no buffer.
    if (subtitle?.active && error.severity !== 1) player?.selectTextTrack(null);
    if (subtitle || recovers(error) || retryWhileBuffered(error)) return;
    logFailure(`Error ${error.code}`);
    const failure = await explain(error);
    if (!isClosed) controller.failed(failure);
  }

  const logFailure = (text: string) => controller.emit('onPlayerLog', { level: 'error', source: 'stream', text });

  /** Shaka Player silently drops formats that the browser can't decode, so this reads them from the playlist. */
  async function undecodableFormat(): Promise<string | undefined> {
    const playlist = await fetch(film.playlistAddress).then(
      (response) => response.text(),
      () => '',
    );
    return [...playlist.matchAll(/\bcodecs="([^"]+)"/gi)]
      .flatMap(([, formats = '']) => formats.split(','))
      .map((format) => format.trim())
      .find((format) => !MediaSource.isTypeSupported(`${kindOf(format)}/mp4; codecs="${format}"`));
  }

  /** Lists the film's streams with ffmpeg. Returns null if there is no ffmpeg, or if it can't read the film. */
  const probe = () => (film.canConvert ? film.contents().catch(() => null) : null);

  async function explain({ category, code }: shaka.util.Error): Promise<VideoFailure> {
    const traffic = await film.fetchTraffic();
    const host = category === CATEGORY.network ? hostFailure('exo', traffic) : null;
    if (host) return { ...host, dataType: traffic.failure?.isFilm ? 'manifest' : 'media' };
    // If the film has never played, a timeout isn't reported as one: the "mpv" engine then tries the film, with a
    // longer timeout.
    const hasPlayed = hasLoaded || controller.props.source.reconnect !== undefined;
    if (code === TIMED_OUT && hasPlayed) return connectionFailure('exo', 'timeout');
    if (category === CATEGORY.drm) {
      return { errorCode: 'ERROR_CODE_DRM_UNSPECIFIED', errorString: 'The film is locked', causeKind: 'drm' };
    }
    if (category !== CATEGORY.media && code !== NOTHING_DECODABLE) return playlistFailure(traffic);
    // The segments of a film that has played may have been replaced by web pages, such as a network's login page.
    if (hasPlayed && film.canConvert && !(await film.isReadable(true))) {
      const now = await film.fetchTraffic();
      return hostFailure('exo', now) ?? containerFailure('exo', now);
    }
    const format = await undecodableFormat();
    if (format) return decoderFailure(kindOf(format), codecName(format));
    // Reads the formats from the film itself, since many playlists don't name them.
    const contents = await probe();
    return (
      (contents && missingDecoderFailure(bestVideo(contents.video), contents.audio[0], browserDecodes)) ??
      decodingFailure()
    );
  }

  start().catch((error: unknown) => {
    if (!(error instanceof Error) || 'category' in error) return reportFailure(error as shaka.util.Error);
    if (isClosed) return;
    logFailure(error.message);
    controller.failed(decodingFailure());
  });

  return {
    seek(time) {
      const last = Number.isFinite(element.duration) ? element.duration - LAST_PICTURE_S : Number.POSITIVE_INFINITY;
      const target = Math.min(time + controller.origin, last);
      if (target >= silence.from && target < silence.to) controller.skipGap({ ...silence, from: target });
      else element.currentTime = target;
    },
    seekToLive: () => player?.goToLive(),
    applyTracks() {
      if (audio.length > 0) applyAudio();
      if (text.length > 0) applyText();
    },
    async recover(fault) {
      if (fault === 'endedEarly') return controller.failed(stoppedFailure('exo'));
      // The film may have sound that Shaka Player ignores: in an unknown format, or not listed in the playlist.
      const [sound] = (await probe())?.audio ?? [];
      if (sound && !isClosed) controller.failed(decoderFailure('audio', sound.codec));
    },
    close() {
      isClosed = true;
      clearTimeout(starved);
      element.removeEventListener('waiting', endAtGap);
      return player?.destroy();
    },
  };
}

/**
 * Shaka Player splits MPEG-TS segments into picture and sound. If the first ones of both have the same `startTime`, it
 * moves the sound so that both begin together, though one may begin later. The picture is converted before Shaka Player
 * reads the sound's `startTime`, so the first segment is moved by a microsecond in between.
 */
function keepSoundInStep({ TransmuxerEngine, TsTransmuxer }: typeof shaka.transmuxer): void {
  const mimeType = 'video/mp2t';
  class InStepTransmuxer extends TsTransmuxer {
    private isFirst = true;

    override transmux(...args: Parameters<shaka.transmuxer.TsTransmuxer['transmux']>) {
      const [, , segment, , contentType] = args;
      if (this.isFirst && contentType === 'video') segment.offset(1e-6);
      this.isFirst = false;
      return super.transmux(...args);
    }
  }
  const create = () => new InStepTransmuxer(mimeType);
  TransmuxerEngine.registerTransmuxer(mimeType, create, TransmuxerEngine.PluginPriority.APPLICATION);
}

/** Some subtitle documents arrive as one container, whose nested cues have their own times. */
const withoutContainers = (cue: shaka.text.Cue): shaka.text.Cue[] =>
  cue.isContainer ? cue.nestedCues.flatMap(withoutContainers) : [cue];

/** Joins the text of nested cues. Line breaks are such cues, and so is italic or coloured text. */
const textOf = ({ lineBreak, payload, nestedCues }: shaka.text.Cue): string =>
  lineBreak ? '\n' : payload + nestedCues.map(textOf).join('');

const kindOf = (format: string) => (SOUND_FORMAT.test(format) ? 'audio' : 'video');

const CODEC_NAMES: [RegExp, string][] = [
  [/^(hvc1|hev1)/, 'hevc'],
  [/^(dvh1|dvhe)/, 'dolby-vision'],
  [/^avc/, 'h264'],
  [/^av01/, 'av1'],
  [/^vp0?9/, 'vp9'],
  [/^ec-3/, 'eac3'],
  [/^ac-3/, 'ac3'],
];

function codecName(format: string): string {
  return CODEC_NAMES.find(([pattern]) => pattern.test(format))?.[1] ?? format.split('.')[0] ?? format;
}
