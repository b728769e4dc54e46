import { type ReactNode, useEffect, useState } from 'react';
import { useProfilesStore } from '#/account/ProfileProvider';
import { abortSignalWhile } from '#/core/abortSignalWhile';
import { systemClock } from '#/core/clock';
import { useAuthStore } from '#/core/session/AuthProvider';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { createStoreContext } from '#/core/storeContext';
import { t } from '#/i18n/messages';
import { partyRoomKey } from '#/library/episodes/partyEpisodes';
import { onAppStateChange } from '#/platform/device/appState';
import { onConnectivityChange } from '#/platform/device/connectivity';
import { setHostsParty } from '#/platform/storage/tabLock';
import { askToConfirm } from '#/ui/dialogs/confirmation';
import { type DialogRequest, useDialog } from '#/ui/dialogs/DialogProvider';
import { Users } from '#/ui/icons/icons';
import { navigationRef, resetToHome } from '#/ui/navigation/navigationRef';
import { endPartyDialog } from './endPartyDialog';
import { openLobby } from './openLobby';
import { createWatchPartyStore, type WatchPartyState } from './partyState';
import { screenAfterNavigation } from './rules/partyScreen';
import { watchPartyService } from './watchPartyService';

const context = createStoreContext<WatchPartyState>('useWatchParty must be used within WatchPartyProvider');

export const useWatchParty = context.useStoreContext;
export const useWatchPartyStore = context.useStoreApi;

export function WatchPartyProvider({ children }: { children: ReactNode }) {
  const auth = useAuthStore();
  const profiles = useProfilesStore();
  const { showDialog } = useDialog();
  const [party] = useState(() => {
    // Queued, so that a notice doesn't replace an open dialog.
    const notify = (notice: DialogRequest) => showDialog({ ...notice, icon: Users, isQueued: true });
    /**
     * The lobby must not lead past the profile picker and its parental PIN. The user can open it from Friends later, and
     * until then the room doesn't wait for them.
     */
    const openLobbyWithProfile = () => {
      if (profiles.getState().activeProfile) openLobby();
      else created.store.getState().setScreen('elsewhere');
    };
    const created = createWatchPartyStore({
      service: watchPartyService,
      clock: systemClock,
      openLobby: openLobbyWithProfile,
      showMessage: (title, message, signal) => notify({ title, message, signal }),
      askToEnd() {
        const onKeep = () => created.store.getState().isInParty && openLobbyWithProfile();
        showDialog(endPartyDialog(created.store, { onKeep }));
      },
      askToContinueHere(respond) {
        if (created.store.getState().isHost) {
          const answers = { onKeep: () => respond('stay'), onEnd: () => respond('continueHere') };
          showDialog(endPartyDialog(created.store, answers));
          return;
        }
        // A kid's profile can't take the account out of its party on another device.
        if (profiles.getState().isKidMode) return respond('refused');
        const question = {
          title: t('Continue here?'),
          message: t(
            'This account is in a watch party on another device, which leaves it when you continue here. If it hosts a different party there, that one ends for everyone.',
          ),
          icon: Users,
        };
        void askToConfirm(showDialog, question, t('Continue here')).then((agrees) =>
          respond(agrees ? 'continueHere' : 'stay'),
        );
      },
      showPartyStarting: (title, signal) =>
        notify({
          // The text must still be true minutes later, since the notice waits until no other dialog is open.
          title: title ? t('The host has started {title}', { title }) : t('The host has started the watch party'),
          message: t('Join the others now, or later from Friends.'),
          actions: [{ label: t('Not now') }, { label: t('Join'), onPress: openLobbyWithProfile }],
          signal,
        }),
      showPartyEnded: ({ title, message, screen }) =>
        notify({
          title,
          message,
          signal: abortSignalWhile(created.store, ({ isInParty }) => !isInParty),
          // No button for a user outside the lobby and the film, who may be watching something else.
          ...(screen !== 'elsewhere' && { actions: [{ label: t('Back to home'), onPress: resetToHome }] }),
        }),
    });
    return created;
  });

  useEffect(() => {
    const followUser = () => {
      const { user } = auth.getState();
      party.setUser(user);
      if (user) watchPartyService.ensureConnected();
    };
    const ends = [
      party.connect(),
      auth.subscribe(followUser),
      subscribeAccessToken(followUser),
      party.store.subscribe(({ isHost }) => setHostsParty(isHost)),
      navigationRef.addListener('state', () => {
        const { screen, setScreen } = party.store.getState();
        setScreen(screenAfterNavigation(screen, navigationRef.getRootState()?.routes ?? []));
      }),
      party.store.subscribe(({ media, screen, isHost }, { media: before }) => {
        if (isHost || screen !== 'film' || !media || !before || partyRoomKey(media) === partyRoomKey(before)) return;
        // An open player switches to the new title by itself, but the sources screen would still show the previous one.
        if (navigationRef.isReady() && navigationRef.getCurrentRoute()?.name === 'Streams') openLobby();
      }),
      onAppStateChange((state) => state === 'active' && followUser()),
      onConnectivityChange(({ isConnected }) => isConnected && followUser()),
    ];
    followUser();
    return () => {
      for (const end of ends) end();
    };
  }, [party, auth]);

  return <context.StoreProvider store={party.store}>{children}</context.StoreProvider>;
}
