import { LegendList } from '@legendapp/list/react-native';
import { useEffect, useEffectEvent, useState } from 'react';
import { Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { apiClient } from '#/core/requests/apiClient';
import { useAuth } from '#/core/session/AuthProvider';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { KinzoActionSheet } from '#/ui/dialogs/KinzoActionSheet';
import { Lock, UserPlus } from '#/ui/icons/icons';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PartyHeader } from '../controls/PartyHeader';
import { partyStyles } from '../controls/partyStyles';
import { openLobby } from '../openLobby';
import { linkDialog } from '../screens/linkDialogs';
import { shareLinkService } from '../share/shareLinkService';
import { type FriendPreview, friendConfirmCopy } from '../share/shareLinks';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { type FriendSheet, FriendsRow } from './FriendsRow';
import { FriendsTopPanel } from './FriendsTopPanel';
import { createFriendActions } from './friendActions';
import { type FriendsListRow, friendsListRows } from './friendsListRows';
import { createFriendsStore } from './friendsStore';
import { useRecentParty, useShownInvites } from './useShownParties';

/** If the window is less tall, for example on a zoomed page, the panel above the list scrolls with the list. */
const MIN_HEIGHT_FOR_BOTH = 360;

export function FriendsScreen() {
  const shared = useThemedStyles(partyStyles);
  const insets = useSafeAreaInsets();
  const navigation = useRootNavigation();
  const user = useAuth((auth) => (auth.isGuest ? null : auth.user));
  return (
    <View style={[shared.screen, { paddingTop: insets.top }]}>
      {!user && <NimboAurora intensity={0.7} />}
      <PartyHeader title={t('Friends')} onBack={() => navigation.goBack()} />
      {user ? (
        <FriendsOfUser key={user.id} userId={user.id} username={user.username} />
      ) : (
        <ScreenNotice
          plain
          icon={Lock}
          title={t('Friends need an account')}
          text={t(
            "You're using Kinzo without an account. Create a free one to add friends, see live friend activity and watch together.",
          )}
        >
          <NimboButton
            label={t('Create free account')}
            onPress={() => navigation.navigate('Auth', { mode: 'signup' })}
          />
        </ScreenNotice>
      )}
    </View>
  );
}

function FriendsOfUser({ userId, username }: { userId: string; username: string }) {
  const shared = useThemedStyles(partyStyles);
  const insets = useSafeAreaInsets();
  const party = useWatchPartyStore();
  const { showDialog } = useDialog();
  const isLow = useWindowDimensions().height < MIN_HEIGHT_FOR_BOTH;
  const [{ friends, actions }] = useState(() => {
    const services = { userId, api: apiClient, party, showDialog, openLobby };
    const friends = createFriendsStore(services);
    return { friends, actions: createFriendActions(services, friends.reload) };
  });
  const lists = useStoreWhileVisible(friends.store, (state) => state);
  const shownParties = { pendingInvites: useShownInvites(), recentParty: useRecentParty() };
  const rows = friendsListRows({ ...useWatchParty(), ...shownParties }, lists);
  // The sheet keeps its content during its closing animation.
  const [sheet, setSheet] = useState<FriendSheet & { visible: boolean }>({ title: '', actions: [], visible: false });

  useEffect(() => {
    friends.load();
    return party.subscribe(
      (now, before) => now.friendRequests !== before.friendRequests && friends.onFriendsReloaded(),
    );
  }, [friends, party]);
  useFriendLink(username, actions.sendLinkRequest);

  const top = (
    <View style={[shared.column, shared.stack]}>
      <FriendsTopPanel username={username} code={lists.code} isLoading={!lists.friendsLoaded} actions={actions} />
      {lists.loadError !== null && (
        <Text role="alert" style={shared.note}>
          {lists.loadError}
        </Text>
      )}
    </View>
  );

  return (
    <>
      {!isLow && top}
      <LegendList
        ListHeaderComponent={isLow ? top : null}
        // Without friends, the list may show only text. It must then be focusable itself, to scroll by keyboard.
        tabIndex={rows.some(({ kind }) => kind === 'friendsEmpty') ? 0 : undefined}
        data={rows}
        keyExtractor={({ key }: FriendsListRow) => key}
        estimatedItemSize={72}
        recycleItems={false}
        maintainVisibleContentPosition={false}
        style={shared.fill}
        contentContainerStyle={{ paddingBottom: insets.bottom + spacing.xl }}
        renderItem={({ item }: { item: FriendsListRow }) => (
          <View style={[shared.column, { paddingTop: spacing.sm }]}>
            <FriendsRow
              row={item}
              friends={friends}
              actions={actions}
              showSheet={(next) => setSheet({ ...next, visible: true })}
            />
          </View>
        )}
      />
      <KinzoActionSheet {...sheet} onClose={() => setSheet({ ...sheet, visible: false })} />
    </>
  );
}

/** Sends a friend request to the owner of an opened friend link. Asks first, unless the user has already confirmed. */
function useFriendLink(username: string, sendRequest: (code: string) => unknown): void {
  const link = useRouteParams<'Friends'>();
  const { showDialog } = useDialog();
  const ask = useEffectEvent((code: string, preview: FriendPreview | null) => {
    if (preview?.displayName === username) {
      showDialog({
        title: t('This is your own friend link'),
        message: t('Send it to a friend so they can add you.'),
        icon: UserPlus,
      });
      return;
    }
    const copy = friendConfirmCopy(code, preview);
    showDialog({ ...linkDialog(copy, copy.cancel ?? t('Cancel'), () => sendRequest(code)), icon: UserPlus });
  });
  useEffect(() => {
    const code = link?.addCode;
    if (!code) return;
    let isCurrent = true;
    if (link.addConfirmed) sendRequest(code);
    else void shareLinkService.fetchFriendPreview(code).then((preview) => isCurrent && ask(code, preview));
    return () => {
      isCurrent = false;
    };
  }, [link, sendRequest]);
}
