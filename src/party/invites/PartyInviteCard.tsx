import { StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { Poster } from '../controls/Poster';
import { partyStyles } from '../controls/partyStyles';
import { FriendAvatar } from '../friends/FriendAvatar';
import { useShownInvites } from '../friends/useShownParties';
import { invitedText } from '../rules/partyInvites';
import type { PartyInvite } from '../state/friendsState';
import { useWatchPartyStore } from '../WatchPartyProvider';
import { FriendNotices } from './FriendNotices';
import { TopCard } from './TopCard';

interface PartyInviteCardProps {
  invite: PartyInvite;
  onJoin: () => void;
  onDismiss: () => void;
}

export function NewestInvite() {
  const invite = useShownInvites().at(-1);
  const { acceptInvite, dismissInvite } = useWatchPartyStore().getState();
  if (!invite) return <FriendNotices />;
  return (
    <PartyInviteCard
      invite={invite}
      onJoin={() => acceptInvite(invite.roomCode)}
      onDismiss={() => dismissInvite(invite.id)}
    />
  );
}

function PartyInviteCard({ invite, onJoin, onDismiss }: PartyInviteCardProps) {
  const shared = useThemedStyles(partyStyles);
  const { season, episode, fromUsername, fromAvatar } = invite;
  return (
    <TopCard role="alert" onDismiss={onDismiss}>
      <View style={styles.slot}>{!!invite.poster && <Poster of={invite} width={52} />}</View>
      <View style={[shared.fill, styles.body]}>
        <Text style={[shared.caption, shared.accent]}>{t('WATCH PARTY INVITE')}</Text>
        <Text numberOfLines={2} style={shared.name}>
          {invite.mediaTitle || t('A watch party')}
        </Text>
        <View style={[shared.wrap, styles.from]}>
          {season !== null && episode !== null && <LabelPill text={`S${season}E${episode}`} quiet />}
          {!!fromAvatar && <FriendAvatar avatar={fromAvatar} name={fromUsername} size={18} />}
          <Text numberOfLines={1} style={shared.note}>
            {invitedText(fromUsername)}
          </Text>
        </View>
        <PillButton label={t('Join')} onPress={onJoin} />
      </View>
    </TopCard>
  );
}

const styles = StyleSheet.create({
  slot: { width: 52, height: 78, borderRadius: radius.md, backgroundColor: 'rgba(255, 255, 255, 0.06)' },
  body: { alignItems: 'flex-start', gap: 2 },
  from: { maxWidth: '100%', marginBottom: 6 },
});
