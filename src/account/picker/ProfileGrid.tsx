import type { ReactNode } from 'react';
import { ScrollView, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { NimboIn } from '#/ui/motion/NimboIn';
import { BackButton } from '#/ui/navigation/BackButton';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { WinterSnow } from '#/ui/winter/WinterSnow';
import { useProfiles } from '../ProfileProvider';
import type { Profile } from '../profileService';
import { ProfileTile } from './ProfileTile';
import { pickerLayout } from './pickerLayout';

interface ProfileGridProps {
  isManaged: boolean;
  enteringId: string | undefined;
  onPress: (profile: Profile) => void;
  onBack?: () => void;
  /** Below the profiles. */
  children?: ReactNode;
}

const GAP = 14;

export function ProfileGrid({ isManaged, enteringId, onPress, onBack, children }: ProfileGridProps) {
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const { profiles, activeProfile } = useProfiles();
  const { width, columns: gridColumns } = useResponsiveLayout();
  const { columns, tileWidth, avatarSize } = pickerLayout(width, gridColumns);

  return (
    <View style={styles.screen}>
      <NimboAurora />
      <WinterSnow heightFraction={1} />
      <NimboIn distance={0} style={styles.fill}>
        <ScrollView
          showsVerticalScrollIndicator={false}
          contentContainerStyle={[
            styles.content,
            { paddingTop: insets.top + HEADER_HEIGHT, paddingBottom: insets.bottom + 24 },
          ]}
        >
          <Text role="heading" style={styles.title}>
            {isManaged ? t('Manage profiles') : t("Who's watching?")}
          </Text>
          {isManaged && (
            <Text style={styles.subtitle}>{t('Tap a profile to edit its name, picture, or kids setting.')}</Text>
          )}
          <View style={[styles.grid, { gap: GAP, maxWidth: Math.min(1000, columns * (tileWidth + GAP)) }]}>
            {profiles.map((profile) => (
              <ProfileTile
                key={profile.id}
                profile={profile}
                width={tileWidth}
                avatarSize={avatarSize}
                isActive={profile.id === activeProfile?.id}
                isManaged={isManaged}
                isEntering={profile.id === enteringId}
                disabled={enteringId !== undefined}
                onPress={() => onPress(profile)}
              />
            ))}
          </View>
          <View style={styles.footer}>{children}</View>
        </ScrollView>
        {onBack && (
          <View style={[styles.back, { top: insets.top + 12 }]}>
            <BackButton label={t('Back')} onPress={onBack} />
          </View>
        )}
      </NimboIn>
    </View>
  );
}

/** Height of the back button's row. Also reserved without the button, so that the profiles don't move. */
const HEADER_HEIGHT = 64;

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  fill: { flex: 1 },
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', paddingHorizontal: 28 },
  title: { color: colors.text, fontSize: 28, lineHeight: 34, fontWeight: '800', textAlign: 'center' },
  subtitle: {
    marginTop: spacing.sm,
    color: colors.textSecondary,
    fontSize: 14,
    lineHeight: 20,
    textAlign: 'center',
  },
  grid: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', marginTop: 32 },
  footer: { alignSelf: 'stretch', alignItems: 'center', gap: 10, marginTop: 32 },
  back: { position: 'absolute', start: 16 },
}));
