import type { PartyMedia } from '../partyProtocol';

export type ExitOutcome = 'left' | 'ended' | 'kicked';

/** What a party leaves behind for the offer to join it again. */
export interface RecentParty {
  code: string;
  media: PartyMedia | null;
  leftAt: number;
  /** The party itself is over. */
  ended: boolean;
}

export const isSameRoom = (a: string, b: string): boolean => a.trim().toUpperCase() === b.trim().toUpperCase();

/** The host leaves a film just before its end, and its last sample is up to two seconds older than that. */
const FILM_OVER_SEC = 5;

export const isFilmOver = (position: number, durationSec: number | null | undefined): boolean =>
  !!durationSec && position > durationSec - FILM_OVER_SEC;

export function isRoomClosedForUs(info: { closedCode: unknown; currentCode: string | null; inParty: boolean }) {
  const { closedCode, currentCode, inParty } = info;
  if (!inParty || !currentCode) return false;
  return typeof closedCode !== 'string' || !closedCode.trim() || isSameRoom(closedCode, currentCode);
}

export function recentPartyAfterExit(exit: {
  outcome: ExitOutcome;
  code: string | null;
  media: PartyMedia | null;
  wasHost: boolean;
  now: number;
}): RecentParty | null {
  const { outcome, code, media, wasHost, now } = exit;
  if (!code || outcome === 'kicked' || (outcome === 'left' && wasHost)) return null;
  return { code, media, leftAt: now, ended: outcome === 'ended' };
}
