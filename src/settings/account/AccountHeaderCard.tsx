import { Pressable, StyleSheet, Text, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { ProfileAvatar } from '#/cards/avatars/ProfileAvatar';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { ChevronRight, LogIn } from '#/ui/icons/icons';
import { resetToAuth } from '#/ui/navigation/navigationRef';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Shows the active profile. Pressing it opens the profile picker, or sign-in for a guest. */
export function AccountHeaderCard() {
  const styles = useThemedStyles(themedStyles);
  const { primary, textSecondary } = useThemeColors();
  const navigation = useRootNavigation();
  const user = useAuth((state) => state.user);
  const profile = useProfiles((state) => state.activeProfile);
  const profileLine = profile?.isKid ? t('{name} · Kids', { name: profile.name }) : profile?.name;
  const [title, line] = user
    ? [user.username || t('Account'), profileLine || user.email || t('Tap to switch profiles')]
    : [t('Sign In'), t('Sync your data across devices.')];
  const [initial = 'A'] = user?.username || user?.email || '';
  return (
    <Pressable
      role="button"
      onPress={() => (user ? navigation.navigate('ProfileSelect', { mode: 'switch' }) : resetToAuth())}
      style={({ pressed }) => [styles.card, pressed && styles.pressed]}
    >
      {user && profile ? (
        <ProfileAvatar profile={profile} size={48} borderRadius={24} />
      ) : (
        <View aria-hidden style={styles.tile}>
          {user ? <Text style={styles.initial}>{initial.toUpperCase()}</Text> : <LogIn size={22} color={primary} />}
        </View>
      )}
      <View style={styles.names}>
        <Text numberOfLines={1} style={styles.title}>
          {title}
        </Text>
        <Text numberOfLines={1} style={styles.line}>
          {line}
        </Text>
      </View>
      <ChevronRight size={18} strokeWidth={1.5} color={textSecondary} />
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 14,
    marginTop: 8,
    marginHorizontal: 20,
    paddingVertical: 16,
    paddingHorizontal: 18,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    borderRadius: radius.xl,
    backgroundColor: colors.darkCard,
  },
  pressed: { opacity: 0.82 },
  tile: {
    width: 48,
    height: 48,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  initial: { color: colors.primary, fontSize: 20, fontWeight: '800' },
  names: { flex: 1, minWidth: 0, gap: 2 },
  title: { color: colors.text, fontSize: 17, fontWeight: '700' },
  line: { color: colors.textSecondary, fontSize: 13 },
}));
