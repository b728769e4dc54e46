import type { AddonStream } from '#/addons/addonTypes';
import { isNamed } from '#/addons/streams/sourceIdentity';

export interface PlayingSource {
  url: string;
  addonId?: string;
  infoHash?: string;
  fileIdx?: number;
  filename?: string;
  /** The name under which the add-on lists a live channel. */
  channel?: string;
}

const isSameTorrentFile = (playing: PlayingSource, { infoHash, fileIdx }: AddonStream) =>
  infoHash?.toLowerCase() === playing.infoHash?.toLowerCase() && fileIdx === playing.fileIdx;

/** The URL without its query, which usually holds an expiring token. */
function baseAddress(url = ''): string | undefined {
  const [, origin, path] = /^([a-z][a-z\d+.-]*:\/\/[^/?#]+)([^?#]*)/i.exec(url) ?? [];
  return origin && `${origin.toLowerCase()}${path}`;
}

/**
 * Finds another URL of the same file from the same add-on: by torrent, else by file name, else by path. Live channels
 * are matched by their listed name first, since even the path of their URL may change. If the add-on still lists a
 * channel's playing URL, returns undefined, since there is no newer one.
 */
export function pickFreshLink(playing: PlayingSource, streams: readonly AddonStream[]): AddonStream | undefined {
  if (!playing.addonId) return undefined;
  const listed = streams.filter(({ url, addonId }) => url && addonId === playing.addonId);
  const candidates = listed.filter(({ url }) => url !== playing.url);
  if (playing.infoHash) return candidates.find((stream) => isSameTorrentFile(playing, stream));
  if (playing.channel && candidates.length < listed.length) return undefined;
  const base = baseAddress(playing.url);
  return (
    candidates.find((stream) => playing.channel && isNamed(stream, playing.channel)) ??
    candidates.find(({ behaviorHints }) => playing.filename && behaviorHints?.filename === playing.filename) ??
    candidates.find(({ url }) => base && baseAddress(url) === base)
  );
}

/** For links that fail before the start. If a torrent's add-on is unknown, its file may come from any add-on. */
export function pickStartRefreshLink(playing: PlayingSource, streams: readonly AddonStream[]): AddonStream | undefined {
  if (playing.addonId || !playing.infoHash) return pickFreshLink(playing, streams);
  return streams.find((stream) => stream.url && stream.url !== playing.url && isSameTorrentFile(playing, stream));
}

/** Whether to request a fresh link, once, because a cached one may have expired. */
export function startLinkRefresh(info: {
  started: boolean;
  alreadyTried: boolean;
  canAsk: boolean;
  cachedLink: boolean;
  lockedResume: boolean;
  httpStatus: string | undefined;
}): boolean {
  if (info.started || info.alreadyTried || !info.canAsk) return false;
  return (info.cachedLink || info.lockedResume) && ['401', '403', '404', '410'].includes(info.httpStatus ?? '');
}

/** Progress of a link refresh. A link that was found becomes "ok" once it plays. */
export type LinkRefreshTrail = 'none' | 'asked' | 'found' | 'ok';

export const refreshOutcome = (trail: LinkRefreshTrail) => (trail === 'asked' || trail === 'found' ? 'failed' : trail);

export const trailAfterStart = (trail: LinkRefreshTrail): LinkRefreshTrail => (trail === 'found' ? 'ok' : trail);
