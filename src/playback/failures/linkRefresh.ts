import type { AddonStream } from '#/addons/addonTypes';
import { releaseTitleOf } from '#/addons/streams/sourceIdentity';

export interface PlayingLink {
  url: string;
  addonId?: string | undefined;
  infoHash?: string | undefined;
  fileIdx?: number | undefined;
  filename?: string | undefined;
  /** The name under which the add-on lists a live channel. */
  channel?: string | undefined;
}

const isSameTorrentFile = (playing: PlayingLink, { infoHash, fileIdx }: AddonStream) =>
  infoHash?.toLowerCase() === playing.infoHash?.toLowerCase() && fileIdx === playing.fileIdx;

/** Without the query, where a link's ticket usually stands. */
function baseAddress(url = ''): string | undefined {
  const [, origin, path] = /^([a-z][a-z\d+.-]*:\/\/[^/?#]+)([^?#]*)/i.exec(url) ?? [];
  return origin && `${origin.toLowerCase()}${path}`;
}

/**
 * Another address of the same file from the same add-on: known by its torrent, else by its name, else by its path. A live
 * channel has an address of its own for each viewer, so it is known by its name in the list; one that is listed as it
 * plays has no other.
 */
export function pickFreshLink(playing: PlayingLink, streams: readonly AddonStream[]): AddonStream | undefined {
  if (!playing.addonId) return undefined;
  const listed = streams.filter(({ url, addonId }) => url && addonId === playing.addonId);
  const candidates = listed.filter(({ url }) => url !== playing.url);
  if (playing.infoHash) return candidates.find((stream) => isSameTorrentFile(playing, stream));
  if (playing.channel && candidates.length < listed.length) return undefined;
  const base = baseAddress(playing.url);
  return (
    candidates.find((stream) => playing.channel && releaseTitleOf(stream) === playing.channel) ??
    candidates.find(({ behaviorHints }) => playing.filename && behaviorHints?.filename === playing.filename) ??
    candidates.find(({ url }) => base && baseAddress(url) === base)
  );
}

/** Before the start, a torrent whose add-on is not known may come from any. */
export function pickStartRefreshLink(playing: PlayingLink, streams: readonly AddonStream[]): AddonStream | undefined {
  if (playing.addonId || !playing.infoHash) return pickFreshLink(playing, streams);
  return streams.find((stream) => stream.url && stream.url !== playing.url && isSameTorrentFile(playing, stream));
}

/** A link that was kept from an earlier day may simply have run out. It is asked for anew, once. */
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

/** How far a refresh has come: a fresh link counts only once it plays. */
export type LinkRefreshTrail = 'none' | 'asked' | 'found' | 'ok';

export const refreshOutcome = (trail: LinkRefreshTrail) => (trail === 'asked' || trail === 'found' ? 'failed' : trail);

export const trailAfterStart = (trail: LinkRefreshTrail): LinkRefreshTrail => (trail === 'found' ? 'ok' : trail);
