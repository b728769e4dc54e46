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
    // The next return to the app tries again.
    .catch(() => {});
}

/** Draws the feedback overlays, and asks for news of the user's reports after the start and after each return. */
export function FeedbackHost() {
  const { user, isGuest, isLoading } = useAuth();
  const signedIn = user !== null && !isGuest;
  const onPlayer = useCurrentRoute() === 'Player';
  const { form, reportsOpen, boardOpen, card } = useFeedbackUi();
  const [returns, setReturns] = useState(0);
  const checkedReturns = useRef(-1);

  const check = useEffectEvent(() => checkStatus(signedIn));
  useEffect(() => onAppStateChange((state) => state === 'active' && setReturns((count) => count + 1)), []);
  useEffect(() => {
    if (isLoading || onPlayer || checkedReturns.current === returns) return;
    checkedReturns.current = returns;
    setTimeout(() => check(), CHECK_DELAY_MS);
  }, [isLoading, onPlayer, returns]);

  // Once needed they stay, and with them an unsent draft.
  const [isNeeded, setNeeded] = useState(false);
  if (!isNeeded && (form || reportsOpen || boardOpen || card.kind !== 'none')) setNeeded(true);
  const code = useLoaded(isNeeded && 'overlays', loadOverlays);
  return code && <code.FeedbackOverlays onPlayer={onPlayer} signedIn={signedIn} />;
}
