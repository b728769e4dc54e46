import { useEffect, useEffectEvent, useState } from 'react';
import { activeMediaServers } from '#/core/servers/activeMediaServers';
import { useAuth } from '#/core/session/AuthProvider';
import { onHandoffNotice } from '#/library/libraryNews';
import { onAppStateChange } from '#/platform/device/appState';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Smartphone } from '#/ui/icons/icons';
import { MS_TEXT } from '../rules/serverTexts';
import { useMediaServers } from '../useMediaServers';
import { approveFromHere } from './answerHandoff';
import { approvablePrompts, HANDOFF_TEXT, promptText } from './handoffText';
import { mediaServerHandoff } from './mediaServerHandoff';

/** Asks, once for each request, whether another device of the account may be signed in to a server that this one is. */
export function useHandoffPrompts(): void {
  const isAuthenticated = useAuth((session) => session.isAuthenticated);
  const { servers, profileId } = useMediaServers();
  const { showDialog } = useDialog();
  const [prompted] = useState(() => new Set<string>());
  const entries = servers.filter(({ signedIn }) => signedIn).map(({ entry }) => entry);
  const entryIds = entries.map(({ id }) => id);

  const check = useEffectEvent(async () => {
    // What can't be listed now is asked about at the next check.
    const requests = await mediaServerHandoff.listHandoffRequests().catch(() => []);
    if (activeMediaServers().profileId !== profileId) return;
    const request = approvablePrompts(requests, entryIds, mediaServerHandoff.settledRequests, Date.now()).find(
      ({ requestId }) => !prompted.has(requestId),
    );
    const entry = entries.find(({ id }) => id === request?.entryId);
    if (!request || !entry) return;
    prompted.add(request.requestId);
    const approve = async () => {
      if (await approveFromHere(profileId, entry, request)) return;
      showDialog({ title: MS_TEXT.offline, message: MS_TEXT.playerNoAnswer, icon: Smartphone });
    };
    showDialog({
      title: promptText(request, entry.name),
      icon: Smartphone,
      actions: [
        { label: HANDOFF_TEXT.deny, onPress: () => void mediaServerHandoff.denyHandoff(request.requestId) },
        { label: HANDOFF_TEXT.approve, onPress: () => void approve() },
      ],
    });
  });

  const canApprove = isAuthenticated && entryIds.length > 0 && [profileId, ...entryIds].join('|');
  useEffect(() => {
    if (!canApprove) return;
    void check();
    const ends = [
      onHandoffNotice(({ kind }) => kind === 'request' && void check()),
      onAppStateChange((state) => state === 'active' && void check()),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [canApprove]);
}
