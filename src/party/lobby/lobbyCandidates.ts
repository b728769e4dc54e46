import type { AddonStream } from '#/addons/addonTypes';
import { findInfoHash } from '#/addons/streams/sourceIdentity';
import { classifyStreamSource, isPlayableInternally } from '#/playback/session/streamKinds';
import { canPlayP2p, offersP2p, type P2pState } from '#/sources/p2p/p2pService';
import { computeMatchToken } from '#/sources/partySource';
import { compareWatchPartyCandidates, type PartyCandidate } from '#/sources/ranking/rankFields';
import { rankFieldsForStream } from '#/sources/ranking/streamOrdering';

export const LOBBY_SOURCES_PAGE = 30;

export interface LobbyCandidate extends PartyCandidate {
  /** Stays the same while more streams arrive. */
  key: string;
  stream: AddonStream;
  url: string;
  infoHash: string | null;
  use: Playability;
}

/** Whether this device can play a source. "asks": only after the user has agreed to P2P sharing. */
export type Playability = 'plays' | 'asks' | 'none';

export const torrentPlayability = (p2p: P2pState): Playability => {
  if (canPlayP2p(p2p)) return 'plays';
  return offersP2p(p2p) ? 'asks' : 'none';
};

export function sourcePlayability(stream: AddonStream, torrents: Playability): Playability {
  if (isPlayableInternally(stream)) return 'plays';
  return classifyStreamSource(stream) === 'magnet' ? torrents : 'none';
}

/** Returns one candidate per URL, the host's file first. */
export function buildLobbyCandidates(
  results: readonly AddonStream[],
  matchKey: string | null,
  hostToken: string | null,
  torrents: Playability,
): LobbyCandidate[] {
  const byUrl = new Map<string, LobbyCandidate>();
  for (const [index, stream] of results.entries()) {
    const url = stream.url || stream.externalUrl || (stream.infoHash && `magnet:?xt=urn:btih:${stream.infoHash}`);
    if (!url || byUrl.has(url)) continue;
    const infoHash = findInfoHash(stream.infoHash) ?? findInfoHash(stream.url) ?? findInfoHash(stream.externalUrl);
    const matched = hostToken !== null && computeMatchToken(matchKey, infoHash, stream.fileIdx) === hostToken;
    byUrl.set(url, {
      key: `${stream.addonId}-${index}`,
      stream,
      url,
      infoHash,
      matched,
      rank: rankFieldsForStream(stream),
      use: sourcePlayability(stream, torrents),
    });
  }
  return [...byUrl.values()].sort((a, b) => compareWatchPartyCandidates(a, b));
}

/** Always includes the selected candidate. */
export const shownCandidates = (candidates: LobbyCandidate[], count: number, selectedKey: string | undefined) =>
  candidates.filter(({ key }, index) => index < count || key === selectedKey);
