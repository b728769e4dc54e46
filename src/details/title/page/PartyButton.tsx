import { useState } from 'react';
import { catalogService } from '#/addons/titles/catalogService';
import { describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import type { PartySettings } from '#/party/partyProtocol';
import { WatchPartyCreateSheet } from '#/party/WatchPartyCreateSheet';
import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Users } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { partyMediaFor } from '../partyMedia';
import type { ShownTitle } from '../titleLaunch';
import { ActionPill } from './ActionPill';

/** Starts a watch party of this title, and leads to its lobby. */
export function PartyButton({ title }: { title: ShownTitle }) {
  const navigation = useRootNavigation();
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  const isSignedIn = useAuth(({ user }) => user !== null);
  const [sheet, setSheet] = useState<'closed' | 'open' | 'creating'>('closed');

  const askToSignIn = () =>
    showDialog({
      title: t('Sign in to start a party'),
      message: t('Watch parties need an account, so that your friends can join you.'),
      icon: Users,
      actions: [{ label: t('Cancel') }, { label: t('Sign in'), onPress: () => navigation.navigate('Auth') }],
    });

  const create = async (settings: PartySettings) => {
    setSheet('creating');
    const media = await partyMediaFor(title, catalogService.getMetadata);
    if (!media) {
      setSheet('closed');
      showDialog({ title: t('Nothing to watch'), message: t('No episode is available to start a party with.') });
      return;
    }
    try {
      const code = await party.getState().createRoom(media, { settings });
      setSheet(code ? 'closed' : 'open');
      if (code) navigation.navigate('WatchPartyLobby');
    } catch (error) {
      setSheet('open');
      showDialog({
        title: t('Could not start party'),
        message: friendsErrorText(
          describeFriendsFailure(error),
          t('Something went wrong starting the party. Please try again.'),
        ),
        destructive: true,
      });
    }
  };

  return (
    <>
      <ActionPill
        icon={Users}
        text={t('Party')}
        label={t('Start a Watch Party')}
        onPress={isSignedIn ? () => setSheet('open') : askToSignIn}
      />
      <WatchPartyCreateSheet
        visible={sheet !== 'closed'}
        isSeries={title.type === 'series'}
        mediaTitle={title.meta.name}
        creating={sheet === 'creating'}
        onCancel={() => setSheet('closed')}
        onCreate={create}
      />
    </>
  );
}
