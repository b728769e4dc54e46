import type { PartyMedia } from '../partyProtocol';

export type ExitOutcome = 'left' | 'ended' | 'kicked';

/** The last party, for the offer to rejoin it. */
export interface RecentParty {
  code: string;
  media: PartyMedia | null;
  leftAt: number;
  /** Whether the party itself has ended. */
  ended: boolean;
}

export const isSameRoomCode = (a: string, b: string): boolean => a.trim().toUpperCase() === b.trim().toUpperCase();

/** A film counts as over this long before its end, since hosts leave early and the last position may be 2 s old. */
const FILM_OVER_SEC = 5;

export const isFilmOver = (position: number, durationSec: number | null | undefined): boolean =>
  !!durationSec && position > durationSec - FILM_OVER_SEC;

export function isRoomClosedForUs(info: { closedCode: unknown; currentCode: string | null; inParty: boolean }) {
  const { closedCode, currentCode, inParty } = info;
  if (!inParty || !currentCode) return false;
  return typeof closedCode !== 'string' || !closedCode.trim() || isSameRoomCode(closedCode, currentCode);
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
