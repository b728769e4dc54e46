import type { AddonStream } from '#/addons/addonTypes';
import { safeEncodeURIComponent } from '#/addons/protocol/addonUrl';
import { normalizeInfoHash, percentDecode } from '#/addons/streams/infoHash';
import type { Fields } from '#/core/values/records';

/** The torrent that a stream points to. */
export interface P2pSource {
  /** 40 hexadecimal digits in lower case. */
  infoHash: string;
  fileIdx: number | null;
  trackers: string[];
  fileName?: string;
}

const isTracker = (address: string) => /^(?:udp|https?):\/\//i.test(address);

/** Reads a magnet link, or a bare hash. */
function parseP2pUrl(given = ''): P2pSource | null {
  const text = given.trim();
  if (/^[\da-f]{40}$/i.test(text)) return { infoHash: text.toLowerCase(), fileIdx: null, trackers: [] };
  if (!/^magnet:\?/i.test(text)) return null;
  const parts = text.slice('magnet:?'.length).split('&');
  const valuesOf = (key: string) =>
    parts
      .filter((part) => part.startsWith(`${key}=`))
      .map((part) => part.slice(key.length + 1))
      .map((value) => percentDecode(value) ?? value);

  const [infoHash] = valuesOf('xt').flatMap((value) => normalizeInfoHash(/^urn:btih:(.*)/i.exec(value)?.[1]) ?? []);
  if (!infoHash) return null;
  const index = valuesOf('so').findLast((value) => /^\d+$/.test(value));
  return {
    infoHash,
    fileIdx: index === undefined ? null : Number(index),
    trackers: [...new Set(valuesOf('tr').filter(isTracker))],
    fileName: valuesOf('x.fn')
      .findLast((value) => value.trim())
      ?.trim(),
  };
}

const trackersFromSources = (sources: readonly string[] = []): string[] =>
  sources.flatMap((source) => /^tracker:(.*)/i.exec(source.trim())?.[1] ?? []).filter(isTracker);

/** The stream's own fields take precedence. Its magnet link fills gaps only if it has the same hash. */
export function p2pSourceOf(stream: AddonStream): P2pSource | null {
  const magnet = parseP2pUrl(stream.url);
  const infoHash = normalizeInfoHash(stream.infoHash);
  const fileName = (stream.filename ?? stream.behaviorHints?.filename)?.trim() || magnet?.fileName;
  if (!infoHash) return magnet && { ...magnet, fileName };
  const same = magnet?.infoHash === infoHash ? magnet : null;
  const trackers = trackersFromSources(stream.sources);
  return {
    infoHash,
    fileIdx: stream.fileIdx !== undefined && stream.fileIdx >= 0 ? stream.fileIdx : (same?.fileIdx ?? null),
    trackers: [...trackers, ...(same?.trackers.filter((tracker) => !trackers.includes(tracker)) ?? [])],
    fileName,
  };
}

/** The torrent and file of a row. The URL that the player gets doesn't always identify them. */
export function p2pResumeIdentity(stream: AddonStream): { infoHash?: string; fileIdx?: number } {
  const source = p2pSourceOf(stream);
  return source ? { infoHash: source.infoHash, ...(source.fileIdx !== null && { fileIdx: source.fileIdx }) } : {};
}

const GIB = 1024 ** 3;

/** Disk space for each cache setting. Even `off` needs some, since the engine reads ahead. */
const CACHE_BYTES = new Map(Object.entries({ off: GIB / 4, gb1: GIB, gb2: 2 * GIB, gb5: 5 * GIB, gb10: 10 * GIB }));

export const cacheBytesFor = (cacheId: string): number => CACHE_BYTES.get(cacheId) ?? GIB;

/** Normalizes a typed server address. Null if it is invalid. */
export function normalizeServerUrl(typed: string): string | null {
  const text = typed.trim();
  const [, scheme, rest = ''] = /^(https?):\/\/(.*?)\/*$/i.exec(text.includes('://') ? text : `http://${text}`) ?? [];
  const address = `${scheme?.toLowerCase()}://${rest}`;
  return scheme && /^[^/?\s]+(?:[/?]|$)/.test(rest) && URL.canParse(address) ? address : null;
}

/** The server's address for the settings, without username and password. */
export const serverName = (server: string): string => server.replace(/^https?:\/\/([^/?#]*@)?/, '');

export function serverStreamUrl(server: string, { infoHash, fileIdx, trackers }: P2pSource): string {
  const query = trackers.map((tracker) => `tr=${safeEncodeURIComponent(tracker)}`).join('&');
  return `${server}/${infoHash}/${fileIdx ?? -1}${query && `?${query}`}`;
}

/** The engine's counts and verdict, without anything that identifies the torrent. */
export function p2pTelemetryContext(status: Fields): string {
  const whole = (name: string) => (Number.isFinite(status[name]) ? Math.round(status[name] as number) : -1);
  const { verdict } = status;
  return [
    'src=p2p',
    `peers=${whole('peers_live')}`,
    `seen=${whole('peers_seen')}`,
    `trackers=${whole('trackers_answered')}/${whole('trackers_total')}`,
    `ready_ms=${whole('ms_to_ready')}`,
    `verdict=${typeof verdict === 'string' && /^[a-z_]{1,20}$/.test(verdict) ? verdict : 'unknown'}`,
  ].join(' ');
}
