import { useRef, useState } from 'react';
import { catalogService } from '#/addons/titles/catalogService';
import { describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { openLobby } from '#/party/openLobby';
import type { PartySettings } from '#/party/partyProtocol';
import { WatchPartyCreateSheet } from '#/party/WatchPartyCreateSheet';
import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Users } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { partyMediaFor } from '../partyMedia';
import type { ShownTitle } from '../titleLaunch';
import { ActionPill } from './ActionPill';

export function PartyButton({ title }: { title: ShownTitle }) {
  const navigation = useRootNavigation();
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  const isSignedIn = useAuth(({ user }) => user !== null);
  const [isOpen, setIsOpen] = useState(false);
  const [creating, setCreating] = useState(false);
  /** False once the sheet is closed, which is possible while the room is being created. The lobby then doesn't open. */
  const isWanted = useRef(false);

  const show = (visible: boolean) => {
    isWanted.current = visible;
    setIsOpen(visible);
  };

  const askToSignIn = () =>
    showDialog({
      title: t('Sign in to start a party'),
      message: t('Watch parties need an account, so that your friends can join you.'),
      icon: Users,
      actions: [{ label: t('Cancel') }, { label: t('Sign in'), onPress: () => navigation.navigate('Auth') }],
    });

  const openParty = async (settings: PartySettings) => {
    const media = await partyMediaFor(title, catalogService.getMetadata);
    if (!isWanted.current) return;
    if (!media) {
      show(false);
      showDialog({ title: t('Nothing to watch'), message: t('No episode is available to start a party with.') });
      return;
    }
    const code = await party.getState().createRoom(media, { settings });
    if (!code) return;
    if (isWanted.current) {
      show(false);
      openLobby();
    } else party.getState().leaveRoom();
  };

  const showFailure = (error: unknown) => {
    if (!isWanted.current) return;
    showDialog({
      title: t('Could not start party'),
      message: friendsErrorText(
        describeFriendsFailure(error),
        t('Something went wrong starting the party. Please try again.'),
      ),
      destructive: true,
    });
  };

  const create = async (settings: PartySettings) => {
    setCreating(true);
    await openParty(settings).catch(showFailure);
    setCreating(false);
  };

  return (
    <>
      <ActionPill
        icon={Users}
        text={t('Party')}
        label={t('Start a Watch Party')}
        onPress={isSignedIn ? () => show(true) : askToSignIn}
      />
      <WatchPartyCreateSheet
        visible={isOpen}
        isSeries={title.type === 'series'}
        mediaTitle={title.meta.name}
        creating={creating}
        onCancel={() => show(false)}
        onCreate={create}
      />
    </>
  );
}
