import { ActivityIndicator, Text, View } from 'react-native';
import { ProfileAvatar } from '#/cards/avatars/ProfileAvatar';
import { t } from '#/i18n/messages';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Pencil } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { WinterSnowCap } from '#/ui/winter/WinterSnowCap';
import { useWinter } from '#/ui/winter/winterSeason';
import type { Profile } from '../profileService';

interface ProfileTileProps {
  profile: Profile;
  width: number;
  avatarSize: number;
  isActive: boolean;
  /** A press edits the profile instead of switching to it. */
  isManaged: boolean;
  isEntering: boolean;
  disabled: boolean;
  onPress: () => void;
}

/** Gap between the avatar and its ring. */
const RING = 5;

export function ProfileTile({ profile, width, avatarSize, isActive, isManaged, ...tile }: ProfileTileProps) {
  const styles = useThemedStyles(themedStyles);
  const { textDark } = useThemeColors();
  const { render: isWinter } = useWinter();
  const { name, isKid } = profile;
  return (
    <NimboPressable
      {...WIDE_HOVER_EFFECT}
      role="button"
      accessibilityHint={isKid ? t('kids profile') : undefined}
      aria-current={isActive}
      aria-busy={tile.isEntering}
      // Not `disabled`, which would lose the focus that returns here from the PIN dialog.
      aria-disabled={tile.disabled}
      onPress={tile.onPress}
      style={[styles.tile, { width }]}
    >
      <View role="img" aria-label={isManaged ? t('Edit') : t('Use')} style={[styles.ring, isActive && styles.active]}>
        <ProfileAvatar profile={profile} size={avatarSize} borderRadius={avatarSize / 2} />
        {isWinter && <WinterSnowCap diameter={avatarSize + 4} originX={RING - 2} originY={RING - 2} />}
        {tile.isEntering && (
          <View style={styles.entering}>
            <ActivityIndicator color="#fff" />
          </View>
        )}
        {isManaged && (
          <View style={[styles.badge, styles.pencil]}>
            <Pencil size={13} strokeWidth={2.6} color={textDark} />
          </View>
        )}
        {isKid && (
          <View style={[styles.badge, styles.kid]}>
            <Text style={styles.kidText}>{t('KID')}</Text>
          </View>
        )}
      </View>
      <Text numberOfLines={1} style={[styles.name, isActive && styles.activeName]}>
        {name}
      </Text>
    </NimboPressable>
  );
}

const themedStyles = themed((colors) => ({
  tile: { alignItems: 'center', gap: 8 },
  ring: {
    padding: RING - 2,
    borderWidth: 2,
    borderColor: 'transparent',
    borderRadius: radius.full,
  },
  active: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  entering: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.overlay,
  },
  badge: {
    position: 'absolute',
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderColor: colors.darkBackground,
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
  pencil: { top: -2, end: -2, width: 28, height: 28 },
  kid: { end: -4, bottom: -2, paddingVertical: 2, paddingHorizontal: 7 },
  kidText: { color: colors.textDark, fontSize: 10, lineHeight: 13, fontWeight: '900' },
  name: { maxWidth: '100%', color: colors.textSecondary, fontSize: 14, lineHeight: 19, fontWeight: '600' },
  activeName: { color: colors.text },
}));
