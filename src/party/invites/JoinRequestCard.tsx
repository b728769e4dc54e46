import { Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { partyStyles } from '../controls/partyStyles';
import { FriendAvatar } from '../friends/FriendAvatar';
import type { PartyJoinRequest } from '../state/roomState';
import { TopCard } from './TopCard';

interface JoinRequestCardProps {
  request: PartyJoinRequest;
  onDecide: (approve: boolean) => void;
}

export function JoinRequestCard({ request: { username, avatar }, onDecide }: JoinRequestCardProps) {
  const shared = useThemedStyles(partyStyles);
  return (
    <TopCard role="alert">
      <FriendAvatar avatar={avatar} name={username} size={40} />
      <View style={[shared.fill, { gap: 6 }]}>
        <Text style={shared.name}>{t('{username} wants to join your party', { username })}</Text>
        <View style={shared.wrap}>
          <PillButton label={t('Admit')} onPress={() => onDecide(true)} />
          <PillButton kind="text" muted label={t('Deny')} onPress={() => onDecide(false)} />
        </View>
      </View>
    </TopCard>
  );
}
