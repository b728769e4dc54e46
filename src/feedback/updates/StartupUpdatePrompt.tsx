import { useEffect, useRef, useState } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { useAuth } from '#/core/session/AuthProvider';
import { useLoaded } from '#/core/useLoaded';
import { onAppStateChange } from '#/platform/device/appState';
import { useCurrentRoute } from '#/ui/navigation/useCurrentRoute';
import { useOverlayQueue } from '#/ui/overlay/openOverlays';
import { decideUpdatePrompt, shouldRecheckForUpdate } from './updatePolicy';
import { type UpdateCheckResult, type UpdateInfo, updateService } from './updateService';

const OWNER = 'app-startup';
const loadDialog = () => import('./KinzoUpdateDialog');

/** Checks for a new version at startup and after a long absence. Offers each version once, but not over the player. */
export function StartupUpdatePrompt() {
  const { user, isGuest } = useAuth();
  const hasProfile = useProfiles((state) => state.activeProfile !== null);
  const mayPrompt = isGuest || (user !== null && hasProfile);
  const [result, setResult] = useState<UpdateCheckResult>();
  const [prompt, setPrompt] = useState<{ info: UpdateInfo; isAnswered: boolean }>();
  const promptedVersion = useRef<string>(undefined);

  useEffect(() => {
    const check = () => void updateService.checkShared().then(setResult);
    check();
    const end = onAppStateChange((state) => {
      if (state === 'active' && shouldRecheckForUpdate(updateService.getLastResult(), Date.now())) check();
    });
    return () => {
      end();
      updateService.closeUpdatePrompt(OWNER);
    };
  }, []);

  useEffect(() => {
    if (!mayPrompt || result?.kind !== 'ok') return;
    const { info } = result;
    if (decideUpdatePrompt(info, updateService.getDismissedVersion()) !== 'popup') return;
    if (info.latestVersion === promptedVersion.current || !updateService.tryOpenUpdatePrompt(OWNER)) return;
    promptedVersion.current = info.latestVersion;
    setPrompt({ info, isAnswered: false });
  }, [mayPrompt, result]);

  const code = useLoaded(prompt && 'dialog', loadDialog);
  const onPlayer = useCurrentRoute() === 'Player';
  const visible = useOverlayQueue(code !== undefined && prompt?.isAnswered === false && !onPlayer);
  if (!prompt || !code) return null;
  const dismiss = () => {
    if (!prompt.info.forceUpdate) updateService.rememberDismissed(prompt.info.latestVersion);
    updateService.closeUpdatePrompt(OWNER);
    setPrompt({ ...prompt, isAnswered: true });
  };
  return <code.KinzoUpdateDialog visible={visible} info={prompt.info} onDismiss={dismiss} />;
}
