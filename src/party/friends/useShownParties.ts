import { useAllowedTitles } from '#/browse/useAllowedTitles';
import { useLoaded } from '#/core/useLoaded';
import type { RecentParty } from '../rules/partyExit';
import { useKidCheck } from '../screens/useKidCheck';
import { shareLinkService } from '../share/shareLinkService';
import type { PartyInvite } from '../state/friendsState';
import { useWatchParty } from '../WatchPartyProvider';
import { isHostedByFriend } from './friendsListRows';

/** Invites whose title the active profile may see. */
export function useShownInvites(): PartyInvite[] {
  const invites = useWatchParty((party) => party.pendingInvites);
  const titles = invites.map((invite) => ({
    imdbId: invite.imdbId,
    type: invite.mediaType ?? undefined,
    title: invite.mediaTitle,
    invite,
  }));
  return useAllowedTitles(titles, 'others').map(({ invite }) => invite);
}

/** The user's last party. Asks the backend whether it has ended, since this device may have missed that event. */
export function useRecentParty(): RecentParty | null {
  const recent = useWatchParty((party) => party.recentParty);
  const verdict = useKidCheck(recent?.media ?? null);
  const isHosted = useWatchParty(({ friends }) => recent !== null && isHostedByFriend(friends, recent.code));
  const mayHaveEnded = recent !== null && !recent.ended && !isHosted;
  const preview = useLoaded(mayHaveEnded && recent.code, shareLinkService.fetchPartyPreview);
  if (!recent || verdict !== 'allowed') return null;
  return { ...recent, ended: recent.ended || preview?.status === 'ended' || preview?.status === 'unknown' };
}
