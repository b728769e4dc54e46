import type { AddonStream } from '#/addons/addonTypes';
import { findInfoHash } from '#/addons/streams/sourceIdentity';
import { classifyStreamSource } from '#/playback/session/streamKinds';
import { computeMatchToken } from '#/sources/partySource';
import { compareWatchPartyCandidates, type PartyCandidate } from '#/sources/ranking/rankFields';
import { rankFieldsForStream } from '#/sources/ranking/streamOrdering';

export const LOBBY_SOURCES_PAGE = 30;

export interface LobbyCandidate extends PartyCandidate {
  /** Stays the same while more answers arrive. */
  key: string;
  stream: AddonStream;
  url: string;
  infoHash: string | null;
  /** Not a torrent on a device that plays none, nor a page of another site. */
  canOpen: boolean;
}

export function canOpenHere(stream: AddonStream, playsTorrents: boolean): boolean {
  const kind = classifyStreamSource(stream);
  return kind === 'http' || (kind === 'magnet' && playsTorrents);
}

/** One candidate for each address, the host's file first. */
export function buildLobbyCandidates(
  answers: readonly AddonStream[],
  matchKey: string | null,
  hostToken: string | null,
  playsTorrents: boolean,
): LobbyCandidate[] {
  const byUrl = new Map<string, LobbyCandidate>();
  for (const [place, stream] of answers.entries()) {
    const url = stream.url || stream.externalUrl || (stream.infoHash && `magnet:?xt=urn:btih:${stream.infoHash}`);
    if (!url || byUrl.has(url)) continue;
    const infoHash = findInfoHash(stream.infoHash) ?? findInfoHash(stream.url) ?? findInfoHash(stream.externalUrl);
    const matched = hostToken !== null && computeMatchToken(matchKey, infoHash, stream.fileIdx) === hostToken;
    byUrl.set(url, {
      key: `${stream.addonId}-${place}`,
      stream,
      url,
      infoHash,
      matched,
      rank: rankFieldsForStream(stream),
      canOpen: canOpenHere(stream, playsTorrents),
    });
  }
  return [...byUrl.values()].sort((a, b) => compareWatchPartyCandidates(a, b));
}

/** The selected one is always among them. */
export const shownCandidates = (candidates: LobbyCandidate[], count: number, selectedKey: string | undefined) =>
  candidates.filter(({ key }, place) => place < count || key === selectedKey);
