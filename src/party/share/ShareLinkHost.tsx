import { useEffect } from 'react';
import { useAuth } from '#/core/session/AuthProvider';
import { installTimes } from '#/platform/device/deviceInfo';
import { setInParty } from '#/platform/reload';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { useWatchParty } from '../WatchPartyProvider';

const loadRouting = () => import('./shareLinkRouting');

export function ShareLinkHost() {
  const { user, isGuest, isLoading } = useAuth();
  const roomCode = useWatchParty((state) => state.roomCode);
  const route = useCurrentRoute();
  const { showDialog } = useDialog();
  const userId = user?.id;

  // Records the first start, which `isFreshInstall` relies on.
  useEffect(() => void installTimes(), []);
  useEffect(() => setInParty(roomCode !== null), [roomCode]);
  useEffect(() => {
    if (isLoading || !route) return;
    let isCurrent = true;
    loadRouting().then(
      ({ openPendingLink }) => isCurrent && openPendingLink({ route, userId, isGuest, roomCode, showDialog }),
      // The link stays pending, and the next change of screen retries.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [isLoading, route, userId, isGuest, roomCode, showDialog]);
  return null;
}
