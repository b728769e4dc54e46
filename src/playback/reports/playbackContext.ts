import { parseCached, parseSeeders } from '#/addons/streams/releaseTokens';
import { BREADCRUMB_SEPARATOR } from '#/core/reports/breadcrumbs';

const CONTEXT_LINE_BUDGET = 340;

export const FAILURE_KINDS =
  'http net timeout dns ssl cleartext parser unsupported decoder audio video_out drm stuck oom behind_live io runtime aborted unknown'.split(
    ' ',
  );
export const MPV_END_REASONS = ['eof', 'stop', 'quit', 'error', 'redirect', 'unknown'];

/** Formats a value for the context line of a report. Returns undefined if the value isn't allowed there. */
type Rule = (value: unknown) => string | undefined;

const text: Rule = (value) =>
  typeof value === 'string'
    ? value
        .trim()
        .replace(/[\s=|]+/g, '_')
        .slice(0, 32)
    : undefined;
const count =
  (unit = '', low = 0, high = Number.MAX_SAFE_INTEGER): Rule =>
  (value) =>
    typeof value === 'number' && value >= low && value <= high ? `${Math.round(value)}${unit}` : undefined;
const matching =
  (pattern: RegExp): Rule =>
  (value) =>
    typeof value === 'string' && pattern.test(value) ? value : undefined;
const oneOf =
  (...words: string[]): Rule =>
  (value) =>
    words.find((word) => word === value);
const flag: Rule = (value) => (value === undefined ? undefined : value ? '1' : '0');

/**
 * The parts of the context line, such as "res=1080p", in order: the field, its key in the line, and the rule that
 * formats it. The rules keep out URLs, names and free text.
 */
const TOKENS = [
  ['source', 'src', text],
  ['engine', 'engine', text],
  ['height', 'res', count('p')],
  ['mime', 'mime', matching(/^[a-z]+\/[a-z\d.+-]{1,40}$/)],
  ['decoder', 'dec', text],
  ['bandwidthKbps', 'bw', count('kbps')],
  ['ttffMs', 'ttff', count('ms')],
  ['firstByteMs', 'fb', count('ms')],
  ['prepMs', 'prep', count('ms')],
  ['decoderInitMs', 'decInit', count('ms')],
  ['rebuffers', 'stalls', count()],
  ['ramMb', 'ram', count('MB')],
  ['network', 'net', text],
  ['provider', 'prov', text],
  ['fileKbps', 'file_kbps', count()],
  ['positionSec', 'pos_s', count()],
  ['durationSec', 'dur_s', count()],
  ['passthrough', 'pass', flag],
  ['subtitle', 'sub', text],
  ['ct', 'ct', oneOf('playlist', 'video', 'binary', 'html', 'json', 'text', 'other')],
  ['ext', 'ext', matching(/^[a-z\d]{1,5}$/)],
  ['fallback', 'fallback', oneOf('tried', 'not_allowed', 'none_left')],
  ['mpvErr', 'mpv_err', matching(/^[a-z\d_-]{1,40}$/)],
  ['noSwitch', 'noswitch', oneOf('no_other_engine', 'engine_pref', 'already_tried', 'connection', 'category')],
  ['cause', 'cause', matching(/^\w{1,72}$/)],
  ['recover', 'recover', oneOf('stuck_reconnect', 'offline_wait', 'link_refresh')],
  ['refresh', 'refresh', oneOf('none', 'ok', 'failed')],
  ['cached', 'cached', (value: unknown) => (value ? '1' : undefined)],
  ['status', 'status', count('', 100, 599)],
  ['clen', 'clen', count('', 0, 1e15 - 1)],
  ['srv', 'srv', oneOf('other', 'cloudflare', 'nginx', 'apache', 'openresty', 'caddy', 'envoy', 'gws')],
  ['lb', 'lb', count()],
  ['lms', 'lms', count()],
  ['dt', 'dt', oneOf('media', 'manifest', 'init', 'drm', 'sub', 'other')],
  ['ra', 'ra', count('', 0, 86_400)],
  ['root', 'root', matching(/^\w{1,72}$/)],
  ['kind', 'kind', oneOf(...FAILURE_KINDS)],
  ['end', 'end', oneOf(...MPV_END_REASONS)],
  ['cap', 'cap', matching(/^(?:hevc|avc|av1|vp9|dv|mpeg2):(?:4k|1080p|below1080p|nohw|unknown)$/)],
  ['aheadMs', 'ahead', count('ms')],
  ['dlBps', 'dlBps', count()],
  ['lastByteMs', 'lastbyte', count('ms')],
  ['phase', 'phase', oneOf('startup', 'seek', 'rebuffer', 'playing', 'paused')],
  ['bufwaitMs', 'bufwait', count('ms')],
] as const;

export type PlaybackContextFields = {
  [Field in (typeof TOKENS)[number][0]]?: string | number | boolean | null;
} & { trail?: string };

/** Returns the context line. If it is too long, the oldest breadcrumbs are dropped, but none of the fields. */
export function formatPlaybackContext(fields: PlaybackContextFields): string {
  const tokens = TOKENS.flatMap(([field, key, rule]) => {
    const value = rule(fields[field]);
    return value ? [`${key}=${value}`] : [];
  }).join(' ');
  const room = CONTEXT_LINE_BUDGET - tokens.length - ' trail=[]'.length;
  const crumbs = (fields.trail ?? '').trim().split(BREADCRUMB_SEPARATOR);
  while (crumbs.length > 0 && crumbs.join(BREADCRUMB_SEPARATOR).length > room) crumbs.shift();
  const trail = crumbs.join(BREADCRUMB_SEPARATOR);
  return [tokens, trail && `trail=[${trail}]`].filter(Boolean).join(' ');
}

export function classifySourceKind(url: string, infoHash?: string, releaseTitle?: string): string {
  if (infoHash || /^magnet:/i.test(url)) return 'torrent';
  if (/^(?:file:|content:|\/)/i.test(url)) return 'local';
  return releaseTitle && (parseCached(releaseTitle) || parseSeeders(releaseTitle) !== null) ? 'debrid' : 'http';
}

export const estimateFileKbps = (bytes: number | undefined, duration: number): number | undefined =>
  bytes && bytes > 0 && duration >= 1 ? Math.round((bytes * 8) / duration / 1000) : undefined;
