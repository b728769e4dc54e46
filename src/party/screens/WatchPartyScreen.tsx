import { View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { RoundButton } from '#/ui/form/RoundButton';
import { LogOut } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PartyHeader } from '../controls/PartyHeader';
import { partyStyles } from '../controls/partyStyles';
import { useWatchParty } from '../WatchPartyProvider';
import { ApprovalWait, JoinView } from './JoinView';
import { RoomView } from './RoomView';
import { useJoinForm } from './useJoinForm';
import { useRoomScreen } from './useRoomScreen';

/** Joins another user's party, then shows its room. */
export function WatchPartyScreen() {
  const shared = useThemedStyles(partyStyles);
  const { error } = useThemeColors();
  const insets = useSafeAreaInsets();
  const navigation = useRootNavigation();
  const isInParty = useWatchParty((party) => party.isInParty);
  const leaveRoom = useWatchParty((party) => party.leaveRoom);
  const form = useJoinForm();
  useRoomScreen();
  const isWaiting = useWatchParty((party) => !party.isInParty && party.pendingJoinCode !== null);
  const cancelPendingJoin = useWatchParty((party) => party.cancelPendingJoin);
  useBackStep({ has: () => isWaiting, run: cancelPendingJoin });

  return (
    <View style={[shared.screen, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
      <PartyHeader
        title={t('Watch Party')}
        pill={t('BETA')}
        onBack={isWaiting ? cancelPendingJoin : () => navigation.goBack()}
      >
        {isInParty && <RoundButton icon={LogOut} color={error} label={t('Leave the party')} onPress={leaveRoom} />}
      </PartyHeader>
      {isInParty && <RoomView />}
      {isWaiting && <ApprovalWait onCancel={cancelPendingJoin} />}
      {!isInParty && !isWaiting && <JoinView form={form} />}
    </View>
  );
}
