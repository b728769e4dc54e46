import { type ComponentRef, useEffect, useRef } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import type { PartyEndedNotice } from '#/party/state/roomState';
import { trapFocus } from '#/platform/input/focus';
import { NimboButton } from '#/ui/controls/NimboButton';
import { Users } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

export function PartyEnded({ notice, onLeave }: { notice: PartyEndedNotice; onLeave: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const overlay = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => trapFocus(overlay.current), []);
  return (
    <View ref={overlay} role="alertdialog" aria-modal aria-label={notice.title} style={styles.overlay}>
      <NimboIn style={styles.column}>
        <Users size={44} color={colors.primary} />
        <Text role="heading" style={styles.title}>
          {notice.title}
        </Text>
        <Text style={styles.message}>{notice.message}</Text>
        <NimboButton label={t('Back to home')} onPress={onLeave} style={styles.button} />
      </NimboIn>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  overlay: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    padding: 16,
    backgroundColor: 'rgba(0, 0, 0, 0.9)',
  },
  column: { width: '100%', maxWidth: 420, alignItems: 'center', gap: 12 },
  title: { color: colors.text, fontSize: 20, fontWeight: '800', textAlign: 'center' },
  message: { color: colors.textSecondary, fontSize: 15, lineHeight: 21, textAlign: 'center' },
  button: { minWidth: 220, marginTop: 8 },
}));
