import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { parseTime } from '#/core/values/times';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import type { SheetAction } from '#/ui/dialogs/KinzoActionSheet';
import { RoundButton } from '#/ui/form/RoundButton';
import { Check, MoreHorizontal, Play, ShieldOff, UserMinus, UserPlus, Users, X } from '#/ui/icons/icons';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { partyStyles } from '../controls/partyStyles';
import { openLobby } from '../openLobby';
import type { Friend } from '../partyProtocol';
import { invitedText } from '../rules/partyInvites';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';
import { FriendAvatar } from './FriendAvatar';
import { FriendCard } from './FriendCard';
import type { FriendActions } from './friendActions';
import type { FriendsListRow } from './friendsListRows';
import type { FriendsStore } from './friendsStore';

export interface FriendSheet {
  title: string;
  actions: SheetAction[];
}

interface FriendsRowProps {
  row: FriendsListRow;
  friends: FriendsStore;
  actions: FriendActions;
  showSheet: (sheet: FriendSheet) => void;
}

const dateOf = (time: string) =>
  parseTime(time) === undefined ? '' : new Date(time).toLocaleDateString(formatLocale([]));

export function FriendsRow({ row, friends, actions, showSheet }: FriendsRowProps) {
  const shared = useThemedStyles(partyStyles);
  const { success, error, iconInactive } = useThemeColors();
  const party = useWatchPartyStore();

  function showMore(friend: Friend, offersParty: boolean): void {
    const { isInParty, participants } = party.getState();
    const offers: SheetAction[] = [];
    if (isInParty && !participants.some(({ userId }) => userId === friend.userId)) {
      offers.push({ label: t('Invite to Watch Party'), icon: UserPlus, onPress: () => actions.invite(friend) });
    }
    if (!isInParty && friend.hostedParty && offersParty) {
      const label = friend.hostedParty.approvalRequired ? t('Ask to join their party') : t('Join their party');
      offers.push({ label, icon: Play, onPress: () => actions.joinHosted(friend) });
    }
    offers.push(
      { label: t('Remove friend'), icon: UserMinus, destructive: true, onPress: () => friends.remove(friend) },
      { label: t('Block'), icon: ShieldOff, destructive: true, onPress: () => friends.block(friend) },
    );
    showSheet({ title: friend.username, actions: offers });
  }

  switch (row.kind) {
    case 'header':
      return (
        <Text role="heading" aria-level={2} style={[shared.caption, styles.header]}>
          {row.label}
        </Text>
      );
    case 'friend':
      return <FriendCard shown={row} actions={actions} onMore={(offersParty) => showMore(row.friend, offersParty)} />;
    case 'invite': {
      const { fromUsername, fromAvatar, mediaTitle } = row.invite;
      return (
        <Line
          who={{ name: fromUsername, avatar: fromAvatar }}
          title={invitedText(fromUsername)}
          note={mediaTitle || t('Watch party')}
        >
          <PillButton label={t('Join')} onPress={() => actions.joinInvite(row.invite)} />
        </Line>
      );
    }
    case 'recentParty': {
      const { code, media, ended } = row.party;
      return (
        <Line title={media?.title || t('Watch party')} note={ended ? t('Watch party ended') : t('You left this party')}>
          {!ended && <PillButton label={t('Rejoin')} onPress={() => actions.rejoin(code)} />}
          <RoundButton icon={X} size={36} label={t('Dismiss')} onPress={() => party.getState().clearRecentParty()} />
        </Line>
      );
    }
    case 'inParty':
      return <OwnParty />;
    case 'request': {
      const { friendshipId: id, fromUsername, avatar, createdAt } = row.request;
      return (
        <Line who={{ name: fromUsername, avatar }} title={fromUsername} note={dateOf(createdAt)}>
          <RoundButton
            icon={Check}
            color={success}
            size={36}
            label={t('Accept {fromUsername}', { fromUsername })}
            onPress={() => friends.accept(id)}
          />
          <RoundButton
            icon={X}
            color={error}
            size={36}
            label={t('Decline {fromUsername}', { fromUsername })}
            onPress={() => friends.decline(id)}
          />
        </Line>
      );
    }
    case 'sent': {
      const { friendshipId, toUsername, avatar, createdAt } = row.sent;
      const cancel = { label: t('Cancel request'), icon: X, onPress: () => friends.cancel(friendshipId) };
      return (
        <Line who={{ name: toUsername, avatar }} title={toUsername} note={dateOf(createdAt)}>
          <Text style={shared.note}>{t('Pending')}</Text>
          <RoundButton
            icon={MoreHorizontal}
            size={36}
            bare
            label={t('More for {toUsername}', { toUsername })}
            onPress={() => showSheet({ title: toUsername, actions: [cancel] })}
          />
        </Line>
      );
    }
    case 'blocked':
      return (
        <Line who={{ name: row.user.username }} title={row.user.username} note="">
          <PillButton kind="secondary" label={t('Unblock')} onPress={() => friends.unblock(row.user.userId)} />
        </Line>
      );
    case 'sentEmpty':
      return <Text style={shared.note}>{t('No sent requests')}</Text>;
    case 'friendsEmpty':
      return (
        <View style={styles.empty}>
          <Users size={48} color={iconInactive} />
          <Text style={shared.name}>{t('No friends yet')}</Text>
          <Text style={[shared.note, shared.centered]}>{t('Share your name or code, or add a friend above')}</Text>
        </View>
      );
  }
}

function OwnParty() {
  const title = useWatchParty(({ media }) => media?.title);
  const code = useWatchParty(({ roomCode }) => roomCode);
  return (
    <Line title={title || t('Watch party')} note={[t("You're in this party"), code].filter(Boolean).join(' · ')}>
      <PillButton label={t('Open')} onPress={openLobby} />
    </Line>
  );
}

interface LineProps {
  who?: { name: string; avatar?: unknown };
  title: string;
  note: string;
  children: ReactNode;
}

function Line({ who, title, note, children }: LineProps) {
  const shared = useThemedStyles(partyStyles);
  return (
    <View style={[shared.card, shared.row]}>
      {who && <FriendAvatar {...who} size={36} />}
      <View style={shared.fill}>
        <Text numberOfLines={1} style={shared.name}>
          {title}
        </Text>
        {note !== '' && <Text style={shared.note}>{note}</Text>}
      </View>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  header: { marginTop: spacing.lg },
  empty: { alignItems: 'center', gap: 6, paddingVertical: 32 },
});
