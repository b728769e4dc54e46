import { useEffect } from 'react';
import { useLoaded } from '#/core/useLoaded';
import { navigateFromAnywhere } from '#/ui/navigation/navigationRef';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { useOverlayQueue } from '#/ui/overlay/openOverlays';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';

/**
 * Shows the notices one at a time, oldest first, but not over the player or the Friends screen, which has the same
 * information. In the lobby, they are part of the layout, since an overlay would cover the button to leave. Friend
 * requests stay there until they are answered or the Friends screen opens, since the sender may be waiting to join.
 * Newer notices therefore come first.
 */
export function FriendNotices({ inLobby = false }: { inLobby?: boolean }) {
  const notice = useWatchParty(({ friendNotices }) => friendNotices.at(inLobby ? -1 : 0));
  const { dismissFriendNotice } = useWatchPartyStore().getState();
  const route = useCurrentRoute();
  const isKnown = route === 'Friends';
  useEffect(() => {
    if (notice && isKnown) dismissFriendNotice(notice.id);
  }, [notice, isKnown, dismissFriendNotice]);

  const isOwnScreen = inLobby === (route === 'WatchPartyLobby');
  const isWanted = notice !== undefined && isOwnScreen && !isKnown && route !== 'Player';
  const stays = isWanted && inLobby && notice.requestedBy !== undefined;
  // In the queue, a notice that stays would hold up all other overlays.
  const isNext = useOverlayQueue(isWanted && !stays) || stays;
  const code = useLoaded(isNext && 'card', () => import('./FriendNoticeCard'));
  if (!isNext || !notice || !code) return null;
  return (
    <code.FriendNoticeCard
      key={notice.id}
      notice={notice}
      inFlow={inLobby}
      stays={stays}
      onOpen={() => navigateFromAnywhere('Friends')}
      onDismiss={() => dismissFriendNotice(notice.id)}
    />
  );
}
