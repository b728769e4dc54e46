import { useEffect } from 'react';
import { useAuth } from '#/core/session/AuthProvider';
import { installTimes } from '#/platform/device/deviceInfo';
import { setReloadLink } from '#/platform/launchLink';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { useWatchParty } from '../WatchPartyProvider';

const loadRouting = () => import('./shareLinkRouting');

/** Leads party and friend links to their screens. */
export function ShareLinkHost() {
  const { user, isGuest, isLoading } = useAuth();
  const roomCode = useWatchParty((state) => state.roomCode);
  const route = useCurrentRoute();
  const { showDialog } = useDialog();
  const userId = user?.id;

  // The first run must be on record before anyone asks whether the install is fresh.
  useEffect(() => void installTimes(), []);
  // The backend keeps a member's seat for a minute, but after a reload nobody would know the room's code any more.
  useEffect(() => setReloadLink(roomCode && `kinzo://party/${roomCode}`), [roomCode]);
  useEffect(() => {
    if (isLoading || !route) return;
    let isCurrent = true;
    loadRouting().then(
      ({ followLinks }) => isCurrent && followLinks({ route, userId, isGuest, roomCode, showDialog }),
      // The link keeps waiting, and the next change of screen tries again.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [isLoading, route, userId, isGuest, roomCode, showDialog]);
  return null;
}
