import type { FilmAudio, FilmFailure, FilmTraffic, FilmVideo } from '../../../device/films/wire';
import { type CanDecode, canPlayAudio, canPlayVideo, isDolbyVisionOnly } from './adapters/formats';
import type { VideoFailure } from './videoView';

/** "exo" plays films in the browser itself. "mpv" can also play others, which ffmpeg in the companion converts. */
export type EngineName = 'exo' | 'mpv';

const SERVERS = ['cloudflare', 'openresty', 'nginx', 'apache', 'caddy', 'envoy', 'gws'];

/**
 * The app classifies a failure by searching its whole text. In a field such as the content type, these words would be
 * mistaken for an HTTP status, a lost connection or a missing decoder.
 */
const MISLEADING =
  /403|404|410|451|500|502|503|network|connection|dns|ssl|tls|certificate|codec|decoder|drm|timeout|gone/i;

/** What the host has sent, without values that could be mistaken for the cause. */
function plainEvidence({ failure: _failure, contentType, ...traffic }: FilmTraffic): Partial<VideoFailure> {
  const fields = evidence({ ...traffic, contentType: contentType?.split(';')[0] });
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => !MISLEADING.test(String(value))));
}

function evidence({ bytes, firstByteMs, failure, contentType }: FilmTraffic): Partial<VideoFailure> {
  const server = failure?.server?.toLowerCase();
  return {
    contentType: failure?.contentType ?? contentType,
    bytesLoaded: bytes || undefined,
    firstByteMs,
    loadMs: failure?.loadMs,
    dataType: failure && (failure.isFilm ? 'media' : 'other'),
    contentLength: failure?.contentLength,
    retryAfterS: failure?.retryAfterS,
    bodySnippet: failure?.body,
    serverToken: server === undefined ? undefined : (SERVERS.find((name) => server.includes(name)) ?? 'other'),
  };
}

const endReasonOf = (engine: EngineName) => (engine === 'mpv' ? 'error' : undefined);

/** The error message for a film that can't be opened. The app expects a prefix from the "mpv" engine. */
function opening(engine: EngineName, text: string): string {
  return engine === 'mpv' ? `libmpv could not open this source: ${text}` : text;
}

const CAUSES: Record<NonNullable<FilmFailure['cause']>, { code: string; kind: string; text: string }> = {
  dns: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', kind: 'dns', text: 'failed to resolve host' },
  refused: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', kind: 'net', text: 'connection refused' },
  reset: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', kind: 'net', text: 'connection lost' },
  tls: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', kind: 'ssl', text: 'certificate refused' },
  timeout: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_TIMEOUT', kind: 'timeout', text: 'connection timed out' },
  address: { code: 'ERROR_CODE_IO_FILE_NOT_FOUND', kind: 'io', text: 'no such address' },
  redirects: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', kind: 'net', text: 'connection led in circles' },
  slow: { code: 'WHOLE_FILE_ONLY', kind: 'net', text: 'the host sends whole files only' },
  space: { code: 'DISK_FULL', kind: 'io', text: 'no room on the disk' },
  unknown: { code: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', kind: 'net', text: 'connection failed' },
};

/** Returns a failure if the film's host sent an error status or no response, else null. */
export function hostFailure(engine: EngineName, traffic: FilmTraffic): VideoFailure | null {
  const { failure } = traffic;
  // A server on this computer that needs ffmpeg for its films responds with this status if there is none.
  if (failure?.status === 501 && failure.body?.includes('ffmpeg')) return startFailure('FFMPEG_MISSING');
  if (failure?.status !== undefined) {
    return {
      errorCode: 'ERROR_CODE_IO_BAD_HTTP_STATUS',
      errorString: opening(engine, `HTTP error ${failure.status}`),
      causeMessage: `Response code: ${failure.status}`,
      causeKind: 'http',
      httpStatus: failure.status,
      ...evidence(traffic),
      endReason: endReasonOf(engine),
    };
  }
  if (failure?.cause === undefined) return null;
  const { code, kind, text } = CAUSES[failure.cause];
  return {
    errorCode: code,
    errorString: opening(engine, text),
    causeKind: kind,
    ...evidence(traffic),
    endReason: endReasonOf(engine),
  };
}

/** The failure for a lost connection, a timeout or an unusable URL. After the first two, playback is tried again. */
export const connectionFailure = (engine: EngineName, cause: 'reset' | 'timeout' | 'address'): VideoFailure =>
  hostFailure(engine, { bytes: 0, rate: 0, failure: { cause, isFilm: true, loadMs: 0 } })!;

/** The file is in no known container format, or is a web page. */
export function containerFailure(engine: EngineName, traffic: FilmTraffic): VideoFailure {
  return {
    errorCode: 'ERROR_CODE_PARSING_CONTAINER_UNSUPPORTED',
    errorString: opening(engine, 'unrecognized file format'),
    causeKind: 'parser',
    ...plainEvidence(traffic),
    endReason: endReasonOf(engine),
  };
}

export function playlistFailure(traffic: FilmTraffic): VideoFailure {
  return {
    errorCode: 'ERROR_CODE_PARSING_MANIFEST_MALFORMED',
    errorString: 'The playlist can not be read',
    causeKind: 'parser',
    ...plainEvidence(traffic),
    dataType: 'manifest',
  };
}

/** ffmpeg has crashed, or the film ended long before its stated duration. */
export function stoppedFailure(engine: EngineName): VideoFailure {
  return {
    errorCode: 'ERROR_CODE_UNSPECIFIED',
    errorString: 'Playback stopped before the end of the film',
    endReason: endReasonOf(engine),
  };
}

export function startFailure(code: 'MPV_UNAVAILABLE' | 'MPV_INIT_FAILED' | 'FFMPEG_MISSING'): VideoFailure {
  return { errorCode: code, errorString: code };
}

/** This computer converts the film more slowly than it plays, even at half size. */
export function slowFailure(): VideoFailure {
  return { errorCode: 'CONVERSION_TOO_SLOW', errorString: 'The film is converted too slowly' };
}

const DECODER_NAMES: Record<string, string> = {
  hevc: 'hevc',
  h264: 'avc',
  av1: 'av1',
  vp9: 'vp9',
  mpeg2video: 'mpeg2',
  'dolby-vision': 'dv',
};

/** The browser can't decode the film's picture or sound. Names the codec, so that the "mpv" engine takes over. */
export function decoderFailure(kind: 'video' | 'audio', codec: string): VideoFailure {
  const mime = `${kind}/${codec}`;
  const name = DECODER_NAMES[codec];
  return {
    errorCode: codec === 'dolby-vision' ? 'EXO_UNSUPPORTED_DV_PROFILE' : 'ERROR_CODE_DECODING_FORMAT_UNSUPPORTED',
    errorString: `No decoder for ${mime}`,
    causeKind: 'unsupported',
    failedMime: mime,
    decoderCap: name && `${name}:nohw`,
  };
}

/** Returns a failure if the browser can't decode the picture or the sound, else null. */
export function missingDecoderFailure(
  video: FilmVideo | undefined,
  audio: FilmAudio | undefined,
  canDecode: CanDecode,
): VideoFailure | null {
  if (video && !canPlayVideo(video, canDecode)) {
    return decoderFailure('video', isDolbyVisionOnly(video) ? 'dolby-vision' : video.codec);
  }
  return audio && !canPlayAudio(audio, canDecode) ? decoderFailure('audio', audio.codec) : null;
}

/** The browser failed while decoding. Its message is only logged: the app could mistake numbers in it for the cause. */
export function decodingFailure(): VideoFailure {
  return { errorCode: 'ERROR_CODE_DECODING_FAILED', errorString: 'Decoding failed', causeKind: 'decoder' };
}
