import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useAuth } from '#/core/session/AuthProvider';
import { useLoaded } from '#/core/useLoaded';
import { onAppStateChange } from '#/platform/device/appState';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { useFeedbackUi } from './feedbackUi';
import { updateService } from './updates/updateService';

const CHECK_DELAY_MS = 2500;
const loadOverlays = () => import('./FeedbackOverlays');

function checkStatus(signedIn: boolean): void {
  import('./reports/feedbackService')
    .then(({ runStatusCheck }) => runStatusCheck({ appVersion: updateService.getCurrentVersion(), signedIn }))
    // Ignores errors, since the check runs again when the user returns to the app.
    .catch(() => {});
}

/** Renders the feedback overlays. Checks the status of the user's reports at startup and whenever the user returns. */
export function FeedbackHost() {
  const { user, isGuest, isLoading } = useAuth();
  const signedIn = user !== null && !isGuest;
  const onPlayer = useCurrentRoute() === 'Player';
  const { form, reportsOpen, boardOpen, card } = useFeedbackUi();
  const [returns, setReturns] = useState(0);
  const checkedReturns = useRef(-1);

  const check = useEffectEvent(() => {
    checkStatus(signedIn);
    // Preloads the overlays, since Kinzo may be off when the user wants to report a problem.
    loadOverlays().catch(() => {});
  });
  useEffect(() => onAppStateChange((state) => state === 'active' && setReturns((count) => count + 1)), []);
  useEffect(() => {
    if (isLoading || onPlayer || checkedReturns.current === returns) return;
    checkedReturns.current = returns;
    setTimeout(() => check(), CHECK_DELAY_MS);
  }, [isLoading, onPlayer, returns]);

  // Stays true, so that the overlays keep an unsent draft.
  const [isNeeded, setNeeded] = useState(false);
  if (!isNeeded && (form || reportsOpen || boardOpen || card.kind !== 'none')) setNeeded(true);
  const code = useLoaded(isNeeded && 'overlays', loadOverlays);
  return code && <code.FeedbackOverlays onPlayer={onPlayer} signedIn={signedIn} />;
}
