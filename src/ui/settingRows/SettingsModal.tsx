import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { RoundButton } from '#/ui/form/RoundButton';
import { X } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface SettingsModalProps {
  visible: boolean;
  title: string;
  onClose: () => void;
  children: ReactNode;
}

/** A centred dialog for a picker or an editor. It stays open until the user closes it. */
export function SettingsModal({ visible, title, onClose, children }: SettingsModalProps) {
  const styles = useThemedStyles(themedStyles);
  const { width, height } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  const size = {
    width: Math.min(width - 2 * spacing.lg, 420),
    maxHeight: Math.max(240, height - top - bottom - 2 * spacing.xxl),
  };
  return (
    <NimboOverlay
      visible={visible}
      variant="dialog"
      aria-label={title}
      onRequestClose={onClose}
      surfaceStyle={[styles.surface, size]}
    >
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <RoundButton icon={X} size={32} label={t('~8dh0d6')} onPress={onClose} />
      </View>
      <ScrollView
        showsVerticalScrollIndicator={false}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={styles.body}
      >
        {children}
      </ScrollView>
    </NimboOverlay>
  );
}

const themedStyles = themed((colors) => ({
  surface: {
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    borderRadius: radius.xl,
    backgroundColor: colors.darkSurface,
    overflow: 'hidden',
  },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    padding: spacing.lg,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  title: { flex: 1, color: colors.white, fontSize: 17, fontWeight: '700' },
  body: { padding: spacing.lg, paddingBottom: 28 },
}));
