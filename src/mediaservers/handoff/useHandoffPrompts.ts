import { useEffect, useEffectEvent, useState } from 'react';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { onHandoffNotice } from '#/library/libraryEvents';
import { onAppStateChange } from '#/platform/device/appState';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Smartphone } from '#/ui/icons/icons';
import { MS_TEXT } from '../rules/serverTexts';
import { useMediaServers } from '../useMediaServers';
import { approvablePrompts, promptText } from './handoffText';
import { mediaServerHandoff } from './mediaServerHandoff';
import { signInOtherDevice } from './signInOtherDevice';

/**
 * Asks the user, once for each request, whether another device of the account may be signed in to a server. The dialog
 * closes when the request is cancelled, answered on another device or expired.
 */
export function useHandoffPrompts(): void {
  const isAuthenticated = useAuth((session) => session.isAuthenticated);
  const { servers, profileId } = useMediaServers();
  const { showDialog } = useDialog();
  const [prompted] = useState(() => new Map<string, AbortController>());
  const entries = servers.filter(({ signedIn }) => signedIn).map(({ entry }) => entry);
  const entryIds = entries.map(({ id }) => id);

  const check = useEffectEvent(async () => {
    // After a failure, the next check loads the requests again.
    const requests = await mediaServerHandoff.listHandoffRequests().catch(() => []);
    if (activeMediaServers().profileId !== profileId) return;
    const request = approvablePrompts(requests, entryIds, mediaServerHandoff.settledRequests, Date.now()).find(
      ({ requestId }) => !prompted.has(requestId),
    );
    const entry = entries.find(({ id }) => id === request?.entryId);
    if (!request || !entry) return;
    const prompt = new AbortController();
    prompted.set(request.requestId, prompt);
    setTimeout(() => prompt.abort(), Date.parse(request.expiresAt) - Date.now());
    const approve = async () => {
      if (await signInOtherDevice(profileId, entry, request)) return;
      showDialog({ title: MS_TEXT.offline, message: MS_TEXT.playerNoAnswer, icon: Smartphone });
    };
    showDialog({
      title: promptText(request, entry.name),
      icon: Smartphone,
      signal: prompt.signal,
      isQueued: true,
      actions: [
        { label: t('Deny'), onPress: () => void mediaServerHandoff.denyHandoff(request.requestId) },
        { label: t('Approve'), onPress: () => void approve() },
      ],
    });
  });

  const canApprove = isAuthenticated && entryIds.length > 0 && [profileId, ...entryIds].join('|');
  useEffect(() => {
    if (!canApprove) return;
    void check();
    const ends = [
      onHandoffNotice(({ kind, requestId }) => (kind === 'request' ? void check() : prompted.get(requestId)?.abort())),
      onAppStateChange((state) => state === 'active' && void check()),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [canApprove, prompted]);
}
