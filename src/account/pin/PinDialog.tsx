import { type ComponentRef, type ReactNode, useEffect, useRef } from 'react';
import { ActivityIndicator, Pressable, ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { t } from '#/i18n/messages';
import { scrollToShow } from '#/platform/views/scrolling';
import { RoundButton } from '#/ui/form/RoundButton';
import type { Icon } from '#/ui/icons/drawnIcon';
import { IconCircle } from '#/ui/icons/IconCircle';
import { X } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { withAlpha } from '#/ui/theme/colors';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface PinDialogProps {
  visible: boolean;
  onClose: () => void;
  icon: Icon;
  /** Makes the icon red. */
  destructive?: boolean;
  title: string;
  subtitle: string;
  children: ReactNode;
}

/** In windows lower than this, the icon is left out, so that the keypad and the link below it have room. */
const MIN_HEIGHT_WITH_ICON = 580;

/** The card of all PIN dialogs, dark in every theme. */
export function PinDialog({ visible, onClose, icon: TopIcon, destructive, title, subtitle, children }: PinDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, error } = useThemeColors();
  const { height } = useWindowDimensions();
  const color = destructive ? error : primary;
  return (
    <NimboOverlay
      visible={visible}
      onRequestClose={onClose}
      variant="dialog"
      material={false}
      aria-label={title}
      containerStyle={styles.container}
      surfaceStyle={[styles.card, { maxHeight: Math.max(0, height - 32) }]}
    >
      <ScrollView
        bounces={false}
        keyboardShouldPersistTaps="handled"
        style={styles.scroll}
        contentContainerStyle={styles.content}
      >
        {height >= MIN_HEIGHT_WITH_ICON && (
          <IconCircle
            icon={TopIcon}
            size={52}
            iconSize={24}
            strokeWidth={2.1}
            tint={{ color, fill: withAlpha(color, 0.12) }}
          />
        )}
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <Text style={styles.subtitle}>{subtitle}</Text>
        {children}
        <View style={styles.end} />
      </ScrollView>
      <View style={styles.close}>
        <RoundButton icon={X} label={t('Close')} size={34} onPress={onClose} />
      </View>
    </NimboOverlay>
  );
}

/**
 * Has the same height with and without a text, so that the rest of the dialog doesn't move. In low windows, the dialog
 * scrolls to show an error.
 */
export function PinStatus({ busy, error, hint = ' ' }: { busy: boolean; error?: string; hint?: string }) {
  const styles = useThemedStyles(themedStyles);
  const line = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => {
    if (error !== undefined) scrollToShow(line.current);
  }, [error]);
  return (
    <View ref={line} aria-live="polite" style={styles.status}>
      {busy ? (
        <ActivityIndicator aria-label={t('Loading')} size="small" color="#fff" />
      ) : (
        <Text style={[styles.statusText, error !== undefined && styles.error]}>{error ?? hint}</Text>
      )}
    </View>
  );
}

export function PinLink({
  label,
  disabled = false,
  onPress,
}: {
  label: string;
  disabled?: boolean;
  onPress: () => void;
}) {
  const styles = useThemedStyles(themedStyles);
  return (
    <Pressable role="button" hitSlop={8} disabled={disabled} onPress={onPress} style={disabled && styles.disabled}>
      <Text style={styles.link}>{label}</Text>
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  container: { paddingHorizontal: 24 },
  card: {
    width: '100%',
    maxWidth: 360,
    overflow: 'hidden',
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.08)',
    borderRadius: 24,
    backgroundColor: '#14141c',
  },
  scroll: { flexGrow: 0 },
  // Shrinks to the window as far as the keypad does, then scrolls.
  content: { flexShrink: 1, alignItems: 'center', paddingTop: 26, paddingHorizontal: 22 },
  // The content's own padding would be missing when it scrolls.
  end: { alignSelf: 'stretch', paddingBottom: 22 },
  close: { position: 'absolute', top: 12, end: 12 },
  title: { marginTop: 14, color: '#fff', fontSize: 19, fontWeight: '800', textAlign: 'center' },
  subtitle: {
    marginTop: 6,
    marginBottom: 20,
    color: colors.textSecondary,
    fontSize: 14,
    lineHeight: 20,
    textAlign: 'center',
  },
  status: { minHeight: 38, alignSelf: 'stretch', alignItems: 'center', justifyContent: 'center', marginVertical: 8 },
  statusText: { color: colors.textSecondary, fontSize: 13.5, lineHeight: 19, textAlign: 'center' },
  error: { color: '#fca5a5' },
  link: { color: colors.textSecondary, fontSize: 14, textAlign: 'center', textDecorationLine: 'underline' },
  disabled: { opacity: 0.5 },
}));
