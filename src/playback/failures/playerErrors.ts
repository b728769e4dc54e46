import { type Message, message, t, te } from '#/i18n/messages';
import { httpStatusFromPlayerError } from '#/library/sync/syncFailureDescription';
import type { VideoFailure } from '#/platform/video/videoView';
import { unknownErrorToken } from './errorTokens';

export type PlayerErrorCategory = 'network' | 'http' | 'timeout' | 'codec' | 'format' | 'unknown';
/** A source that never sends anything has no error of the view's to go by. Without ffmpeg, other sources fail as well. */
export type PlayerErrorCode = PlayerErrorCategory | 'source_unreachable' | 'ffmpeg_missing';

export interface CategorizedPlayerError {
  category: PlayerErrorCategory;
  /** In the viewer's language, and in English for the report. */
  message: string;
  telemetryMessage: string;
  /** Finer than the category. */
  telemetryType: string;
  codec?: string | undefined;
  rawToken?: string | undefined;
}

type StructuredKind = 'source_gone' | 'http' | 'timeout' | 'network' | 'codec';

/** There is nothing at the address: a deleted download, or a host that leads nowhere. */
export const FILE_NOT_FOUND = 'ERROR_CODE_IO_FILE_NOT_FOUND';

const KINDS_BY_CODE = new Map<string, StructuredKind>([
  ['ERROR_CODE_IO_BAD_HTTP_STATUS', 'http'],
  ['ERROR_CODE_IO_INVALID_HTTP_CONTENT_TYPE', 'http'],
  [FILE_NOT_FOUND, 'source_gone'],
  ['ERROR_CODE_IO_NETWORK_CONNECTION_TIMEOUT', 'timeout'],
  ['ERROR_CODE_TIMEOUT', 'timeout'],
  ['ERROR_CODE_IO_NETWORK_CONNECTION_FAILED', 'network'],
  ['ERROR_CODE_IO_CLEARTEXT_NOT_PERMITTED', 'network'],
]);
const NETWORK_CAUSE =
  /^(?:java\.net|javax\.net\.ssl|okhttp3)\.|(?:^|\.)(?:EOF|InterruptedIO)Exception$|HttpDataSource\$HttpDataSourceException$/;
const CODEC_CODE = /^(?:ERROR_CODE_(?:DECODER|DECODING|AUDIO_TRACK)|EXO_UNSUPPORTED)_/;

/** What the error's own code or HTTP status says, before any of its words are weighed. */
function structuredErrorKind(error: VideoFailure): StructuredKind | undefined {
  const status = httpStatusFromPlayerError(error);
  if (status) return ['404', '410', '451'].includes(status) ? 'source_gone' : 'http';
  const code = error.errorCode.toUpperCase();
  if (code === 'ERROR_CODE_IO_UNSPECIFIED' && NETWORK_CAUSE.test(error.cause ?? '')) return 'network';
  return KINDS_BY_CODE.get(code) ?? (CODEC_CODE.test(code) ? 'codec' : undefined);
}

/** Looked for anywhere in the error, field names included. The first that is found gives the telemetry type. */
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

const MESSAGES: Record<PlayerErrorCategory, Message> = {
  network: message('Stream connection failed: the source did not respond'),
  http: message('Stream server returned an error'),
  timeout: message('Stream not available'),
  codec: message('Codec not supported on this device'),
  format: message('Unsupported stream format'),
  unknown: message('Playback error, try another stream'),
};

export function categorizePlayerError(error: VideoFailure): CategorizedPlayerError {
  const haystack = JSON.stringify(error).toLowerCase();
  const kind = structuredErrorKind(error);
  const category = categoryOf(kind, haystack);
  return {
    category,
    message: t(MESSAGES[category]),
    telemetryMessage: te(MESSAGES[category]),
    telemetryType: kind ?? firstMatch(WORDS, haystack) ?? 'unknown',
    ...(category === 'codec' && { codec: firstMatch(CODEC_HINTS, haystack) }),
    ...(category === 'unknown' && { rawToken: unknownErrorToken(error) }),
  };
}

/** A host that answers with a page in a film's place: the engine calls that a bad file, but the link is dead. */
export const deadLinkPage = (category: PlayerErrorCategory, contentClass: string | undefined, started: boolean) =>
  !started &&
  ['format', 'codec', 'unknown'].includes(category) &&
  ['html', 'json', 'text'].includes(contentClass ?? '');

export const deadLinkPageError = (): CategorizedPlayerError => ({
  category: 'http',
  message: t('Stream server returned an error'),
  telemetryMessage: te('Stream server returned an error'),
  telemetryType: 'http',
});

export const isDeadLinkCategory = (code: PlayerErrorCode): boolean =>
  code === 'http' || code === 'network' || code === 'source_unreachable';

/** The host's doing or the network's: the other engine would fare no better. */
export const isConnectionCategory = (code: PlayerErrorCode): boolean =>
  code === 'http' || code === 'network' || code === 'timeout';

/** The file's doing: the other engine may well play it. */
export const isFileCategory = (code: PlayerErrorCode): boolean => code === 'codec' || code === 'format';
