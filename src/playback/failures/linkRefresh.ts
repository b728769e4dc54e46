import type { AddonStream } from '#/addons/addonTypes';
import { isNamed, normalizeReleaseName, releaseTitleOf } from '#/addons/streams/sourceIdentity';

export interface PlayingSource {
  url: string;
  addonId?: string;
  infoHash?: string;
  fileIdx?: number;
  filename?: string;
  releaseTitle?: string;
  isLive?: boolean;
}

const isSameTorrentFile = (playing: PlayingSource, { infoHash, fileIdx }: AddonStream) =>
  infoHash?.toLowerCase() === playing.infoHash?.toLowerCase() && fileIdx === playing.fileIdx;

/** The URL without its query, which usually holds an expiring token. */
function baseAddress(url = ''): string | undefined {
  const [, origin, path] = /^([a-z][a-z\d+.-]*:\/\/[^/?#]+)([^?#]*)/i.exec(url) ?? [];
  return origin && `${origin.toLowerCase()}${path}`;
}

/**
 * Finds another URL of the same file from the same add-on: by torrent, else by file name or, if that is unknown, by a
 * release title that only one stream has, else by path. Live channels are matched by their listed name first, since even
 * the path of their URL may change. If the add-on still lists a channel's playing URL, returns undefined, since there is
 * no newer one.
 */
export function pickFreshLink(playing: PlayingSource, streams: readonly AddonStream[]): AddonStream | undefined {
  if (!playing.addonId) return undefined;
  const listed = streams.filter(({ url, addonId }) => url && addonId === playing.addonId);
  const candidates = listed.filter(({ url }) => url !== playing.url);
  // If the add-on states no hashes, the playing one was found in the URL, and may be a token.
  if (playing.infoHash && listed.some(({ infoHash }) => infoHash)) {
    return candidates.find((stream) => isSameTorrentFile(playing, stream));
  }
  if (playing.isLive && candidates.length < listed.length) return undefined;
  const title = normalizeReleaseName(playing.releaseTitle);
  const [same, other] = listed.filter(
    (stream) => title && !playing.filename && normalizeReleaseName(releaseTitleOf(stream)) === title,
  );
  if (same && !other && same.url !== playing.url) return same;
  // With a hash in the query, other files may have the same path.
  const base = playing.infoHash ? undefined : baseAddress(playing.url);
  return (
    candidates.find((stream) => playing.isLive && isNamed(stream, playing.releaseTitle)) ??
    candidates.find(({ behaviorHints }) => playing.filename && behaviorHints?.filename === playing.filename) ??
    candidates.find(({ url }) => base && baseAddress(url) === base) ??
    // The title may name the programme below the channel, and that changes.
    candidates.find(
      ({ name, title }) => playing.isLive && isNamed({ name, title: title?.split('\n', 1)[0] }, playing.releaseTitle),
    )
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
