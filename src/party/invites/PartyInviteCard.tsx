import { Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { RoundButton } from '#/ui/form/RoundButton';
import { X } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { Poster } from '../controls/Poster';
import { partyStyles } from '../controls/partyStyles';
import { FriendAvatar } from '../friends/FriendAvatar';
import { useKidVerdict } from '../screens/useKidVerdict';
import type { PartyInvite } from '../state/friendsState';

interface PartyInviteCardProps {
  invite: PartyInvite;
  onJoin: () => void;
  onDismiss: () => void;
}

export function PartyInviteCard({ invite, onJoin, onDismiss }: PartyInviteCardProps) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const { season, episode, fromUsername, fromAvatar } = invite;
  if (useKidVerdict({ type: invite.mediaType, imdbId: invite.imdbId }) !== 'allowed') return null;

  return (
    <View role="alert" style={[styles.place, { top: insets.top + spacing.sm }]}>
      <NimboIn distance={-24} duration={320} style={styles.card}>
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
              {t('{fromUsername} invited you', { fromUsername })}
            </Text>
          </View>
          <PillButton label={t('Join')} onPress={onJoin} />
        </View>
        <RoundButton icon={X} label={t('Dismiss')} size={30} bare onPress={onDismiss} />
      </NimboIn>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  place: { position: 'absolute', left: spacing.md, right: spacing.md, alignItems: 'center', pointerEvents: 'box-none' },
  card: {
    flexDirection: 'row',
    gap: spacing.md,
    width: '100%',
    maxWidth: 520,
    padding: spacing.md,
    borderWidth: 1,
    borderColor: colors.popupBorder,
    borderRadius: radius.xl,
    backgroundColor: withAlpha(colors.elevatedBackground, 0.97),
    boxShadow: '0 10px 32px rgba(0, 0, 0, 0.5)',
  },
  slot: { width: 52, height: 78, borderRadius: radius.md, backgroundColor: 'rgba(255, 255, 255, 0.06)' },
  body: { alignItems: 'flex-start', gap: 2 },
  from: { maxWidth: '100%', marginBottom: 6 },
}));
