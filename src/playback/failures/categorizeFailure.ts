import type { VideoFailure } from '#/platform/video/videoView';
import type { EngineState } from '../engine/engineState';
import { type ContentTypeClass, contentTypeClass, isTextContent } from '../reports/failureTokens';
import type { EngineName } from '../session/playerSession';
import { unknownErrorToken } from './errorTokens';
import type { WatchdogErrorKind } from './playbackWatchdog';
import { PLAYER_ERRORS, type PlayerErrorCategory } from './playerErrors';

interface CategorizedPlayerError {
  category: PlayerErrorCategory;
  /** The error's type in reports, more specific than `category`. */
  telemetryType: string;
  codec?: string;
  rawToken?: string;
}

export interface Failure extends CategorizedPlayerError {
  error: VideoFailure;
  httpStatus: string | undefined;
  contentClass: ContentTypeClass | undefined;
  watchdogKind: WatchdogErrorKind;
}

type StructuredKind = 'source_gone' | 'http' | 'timeout' | 'network' | 'codec';

/** Nothing exists at the URL: a deleted download, or an unknown host. */
export const FILE_NOT_FOUND = 'ERROR_CODE_IO_FILE_NOT_FOUND';
/**
 * The film can't start before a full download, since its host doesn't support range requests. That would take too long.
 */
export const WHOLE_FILE_ONLY = 'WHOLE_FILE_ONLY';

const KINDS_BY_CODE = new Map<string, StructuredKind>([
  ['ERROR_CODE_IO_BAD_HTTP_STATUS', 'http'],
  ['ERROR_CODE_IO_INVALID_HTTP_CONTENT_TYPE', 'http'],
  [FILE_NOT_FOUND, 'source_gone'],
  ['ERROR_CODE_IO_NETWORK_CONNECTION_TIMEOUT', 'timeout'],
  ['ERROR_CODE_TIMEOUT', 'timeout'],
  ['ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', 'network'],
  [WHOLE_FILE_ONLY, 'network'],
  ['ERROR_CODE_IO_CLEARTEXT_NOT_PERMITTED', 'network'],
]);
const NETWORK_CAUSE =
  /^(?:java\.net|javax\.net\.ssl|okhttp3)\.|(?:^|\.)(?:EOF|InterruptedIO)Exception$|HttpDataSource\$HttpDataSourceException$/;
const CODEC_CODE = /^(?:ERROR_CODE_(?:DECODER|DECODING|AUDIO_TRACK)|EXO_UNSUPPORTED)_/;

/** The HTTP status in an engine's error text. */
const httpStatusOf = ({ causeMessage = '', errorString }: VideoFailure): string | undefined =>
  [causeMessage, errorString].flatMap((text) => /response code:?\s*(\d{3})/i.exec(text)?.[1] ?? [])[0];

/** The error's kind by HTTP status or error code, which take precedence over `WORDS`. */
function structuredErrorKind(error: VideoFailure): StructuredKind | undefined {
  const status = httpStatusOf(error);
  if (status) return ['404', '410', '451'].includes(status) ? 'source_gone' : 'http';
  const code = error.errorCode.toUpperCase();
  if (code === 'ERROR_CODE_IO_UNSPECIFIED' && NETWORK_CAUSE.test(error.cause ?? '')) return 'network';
  return KINDS_BY_CODE.get(code) ?? (CODEC_CODE.test(code) ? 'codec' : undefined);
}

/** Matched against the whole error as JSON, field names included. The first match gives the telemetry type. */
const WORDS = {
  drm: /drm|widevine|playready|clearkey|license|provision|keys_expired|decrypt|cryptoexception|not_allowed_by_api/,
  timeout: /timeout|timed out|etimedout/,
  source_gone: /[ =](?:404|410|451)|404 |code:404|filenotfound|not[_ ]found|no longer available|gone/,
  network:
    /network|dns|cleartext|connection|econnrefused|etimedout|ffurl_read|resolve hostname|no address associated|ssl|tls|certificate/,
  http: /bad_http_status|http_data_source|invalid_response|403|404|410|500|502|503|ends prematurely/,
  container: /container|demux|muxer|matroska|unrecognized_input|unrecognizedinputformat|sample_table|moov|ebml|atom/,
  codec:
    /codec|decoder|video ?chain|video output|hw uploader|native_window|surface pointer|exceeds_capabilities|renderer_exception|baserenderer|decoding_failed|configure_error|surface_error|drm_|unsupported_(?:sub)?type|exo_unsupported|no_supported_tracks|unrecognized_input_format/,
  format:
    /parsing|source_error|unrecognized_input|(?:invalid|unexpected)_content_type|manifest|playlist|unrecognized file format/,
  stall: /stall|stuck|behind_live_window|behind live window|no_data/,
};

const CODEC_HINTS = {
  'dolby-vision': /dolby[\s_-]?vision|dvhe|dvh1|dvav/,
  hevc: /hevc|h\.?265|hvc1|hev1/,
  av1: /\bav0?1\b/,
  vp9: /vp0?9/,
  h264: /avc1|h\.?264/,
  eac3: /eac3|e-ac-3|ec-?3/,
  ac3: /\bac3\b|ac-3/,
  truehd: /truehd|mlp/,
  dts: /dts/,
  opus: /opus/,
  flac: /flac/,
  aac: /\baac\b|mp4a/,
};

const firstMatch = (patterns: Record<string, RegExp>, text: string) =>
  Object.keys(patterns).find((name) => patterns[name]!.test(text));

function categoryOf(kind: StructuredKind | undefined, haystack: string): PlayerErrorCategory {
  if (kind) return kind === 'source_gone' ? 'http' : kind;
  const byWord = (['codec', 'network', 'http', 'format'] as const).find((name) => WORDS[name].test(haystack));
  return byWord ?? (/timeout|file_not_found/.test(haystack) ? 'timeout' : 'unknown');
}

export function categorizePlayerError(error: VideoFailure): CategorizedPlayerError {
  const haystack = JSON.stringify(error).toLowerCase();
  const kind = structuredErrorKind(error);
  const category = categoryOf(kind, haystack);
  return {
    category,
    telemetryType: kind ?? firstMatch(WORDS, haystack) ?? 'unknown',
    ...(category === 'codec' && { codec: firstMatch(CODEC_HINTS, haystack) }),
    ...(category === 'unknown' && { rawToken: unknownErrorToken(error) }),
  };
}

function watchdogErrorKind(
  { category, telemetryType }: CategorizedPlayerError,
  httpStatus: string | undefined,
  engine: EngineName,
  errorCode: string,
): WatchdogErrorKind {
  if (category === 'http' && ['403', '404', '410'].includes(httpStatus ?? '')) return 'expired';
  if (errorCode === FILE_NOT_FOUND) return 'expired';
  if (PLAYER_ERRORS[category].fault === 'connection') return 'connection';
  if (category === 'unknown' && (telemetryType === 'stall' || engine === 'mpv')) return 'connection';
  return engine === 'exo' && category !== 'codec' && errorCode.startsWith('ERROR_CODE_IO_') ? 'connection' : 'other';
}

export function categorizeFailure(error: VideoFailure, state: EngineState): Failure {
  const contentClass = contentTypeClass(error.contentType) ?? state.contentClass;
  const own = categorizePlayerError(error);
  // Engines report a web page in place of a film as a bad file, but the link is dead. Once the film has loaded, only
  // the latest response's content type counts.
  const responseClass = state.loaded ? contentTypeClass(error.contentType) : contentClass;
  const isNoFilm = isTextContent(responseClass) && PLAYER_ERRORS[own.category].fault !== 'connection';
  const categorized = isNoFilm ? ({ category: 'http', telemetryType: 'http' } as const) : own;
  const httpStatus = httpStatusOf(error);
  const watchdogKind = isNoFilm
    ? 'replaced'
    : watchdogErrorKind(categorized, httpStatus, state.activeEngine, error.errorCode);
  return { ...categorized, error, httpStatus, contentClass, watchdogKind };
}

/**
 * Whether a link that failed before the start is dead: refused, gone, or replaced by a web page. A busy server may
 * recover.
 */
export function isDeadLink(httpStatus = 0, contentClass?: ContentTypeClass): boolean {
  if ([401, 403, 404, 410].includes(httpStatus)) return true;
  const isBusy = (httpStatus >= 500 && httpStatus <= 599) || httpStatus === 408 || httpStatus === 429;
  return !isBusy && isTextContent(contentClass);
}
