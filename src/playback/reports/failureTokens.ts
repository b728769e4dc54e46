import type { VideoFailure } from '#/platform/video/videoView';
import type { EngineName } from '../session/playerSession';
import type { PlaybackContextFields } from './playbackContext';
import { FAILURE_KINDS, MPV_END_REASONS } from './playbackContext';
import { CLASS_NAME_PATTERN } from './playbackEvidence';

type Rows<Name = string> = readonly (readonly [RegExp, Name])[];

const firstRow = <Name>(rows: Rows<Name>, text: string) => rows.find(([pattern]) => pattern.test(text))?.[1];

export type ContentTypeClass = 'playlist' | 'video' | 'binary' | 'html' | 'json' | 'text' | 'other';

const CONTENT_CLASSES: Rows<ContentTypeClass> = [
  [/mpegurl|dash\+xml|vnd\.ms-sstr/, 'playlist'],
  [/^(?:video|audio)\/|matroska|mp2t/, 'video'],
  [/^(?:application|binary)\/octet-stream$/, 'binary'],
  [/html/, 'html'],
  [/json/, 'json'],
  [/^text\//, 'text'],
  [/./, 'other'],
];

export const contentTypeClass = (contentType = ''): ContentTypeClass | undefined =>
  firstRow(CONTENT_CLASSES, contentType.split(';')[0]!.trim().toLowerCase());

/** Whether the host sent a document in place of the film. */
export const isTextContent = (contentClass: ContentTypeClass | undefined): boolean =>
  contentClass === 'html' || contentClass === 'json' || contentClass === 'text';

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

export function urlPathExtension(url: string): string | undefined {
  const path = /^[a-z][a-z\d+.-]*:\/\/[^/?#]*([^?#]*)/i.exec(url)?.[1];
  if (path === undefined) return undefined;
  return /\.([a-z\d]{1,5})$/i.exec(decoded(path))?.[1]?.toLowerCase() ?? 'none';
}

/** The start of the error text as one token, up to the first URL, path or file name. */
export function mpvErrorToken(text: string): string | undefined {
  const words = text
    .trim()
    .replace(/^libmpv could not open this source:?\s*/i, '')
    .split(/\s+/);
  const end = words.findIndex((word) => /[:/@\\]|\.[a-z\d]/i.test(word));
  const kept = (end < 0 ? words : words.slice(0, end)).map((word) => word.toLowerCase().replace(/[^\w-]/g, ''));
  return kept.filter(Boolean).join('_').slice(0, 40).replace(/_+$/, '') || undefined;
}

const STUCK_KINDS: Rows = [
  [/buffering and not loading/i, 'buffering_not_loading'],
  [/buffering with no progress/i, 'buffering_no_progress'],
  [/playing with no progress/i, 'playing_no_progress'],
  [/playing without ending/i, 'playing_not_ending'],
  [/suppressed/i, 'suppressed'],
];

function causeToken(cause = '', message = ''): string | undefined {
  if (!/^[a-z_][\w$]*\.[\w.$]*$/i.test(cause.trim())) return undefined;
  const token = cause.trim().split(/[.$]/).at(-1)!;
  if (!CLASS_NAME_PATTERN.test(token)) return undefined;
  const stuckKind = token === 'StuckPlayerException' && firstRow(STUCK_KINDS, message);
  return stuckKind ? `${token}_${stuckKind}` : token;
}

/** The root cause, undefined if it repeats `cause`. */
function rootToken(chain: readonly string[] = [], cause = ''): string | undefined {
  const root = chain.length > 1 ? chain.at(-1)! : '';
  return CLASS_NAME_PATTERN.test(root) && cause !== root && !cause.startsWith(`${root}_`) ? root : undefined;
}

const KINDS_BY_CODE: Rows = [
  [/^EXO_UNSUPPORTED_/, 'unsupported'],
  [/^ERROR_CODE_IO_NETWORK_CONNECTION_(?:FAILED|TIMEOUT)$/, 'net'],
  [/^ERROR_CODE_IO_INVALID_HTTP_CONTENT_TYPE$/, 'parser'],
  [/^ERROR_CODE_IO_BAD_HTTP_STATUS$/, 'http'],
  [/^ERROR_CODE_IO_CLEARTEXT_NOT_PERMITTED$/, 'cleartext'],
  [/^ERROR_CODE_IO_/, 'io'],
  [/^ERROR_CODE_PARSING(?:_.*)?_UNSUPPORTED$/, 'unsupported'],
  [/^ERROR_CODE_PARSING_/, 'parser'],
  [/^ERROR_CODE_DECOD(?:ER|ING)_/, 'decoder'],
  [/^ERROR_CODE_AUDIO_TRACK_/, 'audio'],
  [/^ERROR_CODE_DRM_/, 'drm'],
  [/^ERROR_CODE_BEHIND_LIVE_WINDOW$/, 'behind_live'],
  [/^ERROR_CODE_TIMEOUT$/, 'timeout'],
  [/^ERROR_CODE_FAILED_RUNTIME_CHECK$/, 'runtime'],
  [/^ERROR_CODE_/, 'unknown'],
];

const KINDS_BY_MPV_TEXT: Rows = [
  [/http error \d{3}/, 'http'],
  [/unrecognized file format/, 'parser'],
  [/audio output/, 'audio'],
  [/video output/, 'video_out'],
  [/resolv|unknown host|name or service/, 'dns'],
  [/\b(?:tls|ssl)\b|certificate/, 'ssl'],
  [/timeout|timed out/, 'timeout'],
  [/connect/, 'net'],
  [/loading failed|failed to open|opening failed/, 'io'],
  [/\S/, 'unknown'],
];

const kindFromErrorCodeName = (name: string) => firstRow(KINDS_BY_CODE, name.toUpperCase());

const mpvKind = (token = '', lastLog = '') =>
  firstRow(KINDS_BY_MPV_TEXT, `${token} ${lastLog}`.toLowerCase().replaceAll('_', ' '));

function mpvEndToken(reason = ''): string | undefined {
  const token = reason.trim().toLowerCase();
  return token ? (MPV_END_REASONS.includes(token) ? token : 'unknown') : undefined;
}

/** For reports: why no other engine takes over after `engine` has failed. Undefined if "mpv" does. */
export function engineFallbackVerdict(engine: EngineName, attempted: boolean, allowed: boolean): string | undefined {
  if (engine === 'mpv') return attempted ? 'tried' : 'none_left';
  if (attempted) return 'none_left';
  return allowed ? undefined : 'not_allowed';
}

export function failureFields(
  error: VideoFailure,
  info: { engine: EngineName; isCodecError: boolean; lastLog: string | undefined },
): PlaybackContextFields {
  const cause = causeToken(error.cause, error.causeMessage);
  const mpvErr = mpvErrorToken(error.errorString);
  const ownKind = FAILURE_KINDS.find((kind) => kind === error.causeKind);
  return {
    cause,
    clen: error.contentLength,
    srv: error.serverToken,
    lb: error.bytesLoaded,
    lms: error.loadMs,
    dt: error.dataType,
    ra: error.retryAfterS,
    ...(info.isCodecError && { cap: error.decoderCap, decoder: error.failedDecoder, mime: error.failedMime }),
    ...(info.engine === 'mpv'
      ? { mpvErr, kind: mpvKind(mpvErr, info.lastLog), end: mpvEndToken(error.endReason) }
      : { root: rootToken(error.causeChain, cause), kind: ownKind ?? kindFromErrorCodeName(error.errorCode) }),
  };
}
