/*
 * Shows settings content in a dialog overlay, with a header holding an optional back button, the
 * title and a close button. The window size, the safe area and the keyboard's position feed one
 * computed `size`, so the dialog shrinks while the keyboard is open. The content goes into a
 * scroll view here unless the caller says that it scrolls by itself.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { ScrollView, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { onVirtualKeyboardChange } from '#/platform/input/keyboard';
import { RoundButton } from '#/ui/form/RoundButton';
import { ChevronLeft, X } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface SettingsModalProps {
  visible: boolean;
  title: string;
  /**
   * Closes the whole dialog. The close button calls it even on an inner page, where system back
   * goes to `back.onPress` instead.
   */
  onClose: () => void;
  /** Leaves an inner page. Also called by system back and a press outside the dialog. */
  back?: { label: string; onPress: () => void };
  /**
   * Fixes the height at the computed limit. Otherwise the dialog is as tall as its content, up to
   * that limit.
   */
  fullHeight?: boolean;
  /** For content that scrolls by itself. */
  ownScroll?: boolean;
  dismissOnScrimPress?: boolean;
  children: ReactNode;
}

/** A centred dialog for a picker or an editor. */
export function SettingsModal({
  visible,
  title,
  onClose,
  back,
  fullHeight = false,
  ownScroll = false,
  dismissOnScrimPress = true,
  children,
}: SettingsModalProps) {
  const styles = useThemedStyles(themedStyles);
  const { width, height } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  // Window position of the keyboard's top edge, or null while no keyboard is shown.
  const [keyboardTop, setKeyboardTop] = useState<number | null>(null);
  // The subscription returns its own unsubscribe function, which React runs as cleanup on unmount.
  // The state setter never changes, so subscribing once is enough.
  useEffect(() => onVirtualKeyboardChange(setKeyboardTop), []);
  const keyboardHeight = keyboardTop === null ? 0 : height - keyboardTop;
  // In a window 360 wide the dialog is 360 - 32 = 328 wide, and from 452 upwards it stays at 420.
  // With a height of 800, insets of 40 and 20 and a keyboard top at 500, the keyboard takes 300
  // and the limit is 800 - 40 - 20 - 300 - 48 = 392. The limit never drops below 240, even if the
  // window has less room.
  const size = {
    marginBottom: keyboardHeight,
    width: Math.min(width - 2 * spacing.lg, 420),
    [fullHeight ? 'height' : 'maxHeight']: Math.max(240, height - top - bottom - keyboardHeight - 2 * spacing.xxl),
  };
  return (
    <NimboOverlay
      visible={visible}
      variant="dialog"
      aria-label={title}
      onRequestClose={back?.onPress ?? onClose}
      dismissOnScrimPress={dismissOnScrimPress}
      // Blocks presses on the screen beneath, which the overlay lets through if `dismissOnScrimPress` is false.
      backdrop={!dismissOnScrimPress && <View style={StyleSheet.absoluteFill} />}
      surfaceStyle={[styles.surface, size]}
    >
      <View style={styles.header}>
        {back && <RoundButton icon={ChevronLeft} size={32} {...back} />}
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <RoundButton icon={X} size={32} label={t('Close')} onPress={onClose} />
      </View>
      {ownScroll ? (
        children
      ) : (
        <ScrollView
          showsVerticalScrollIndicator={false}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={styles.body}
        >
          {children}
        </ScrollView>
      )}
    </NimboOverlay>
  );
}

/**
 * The title's `flex: 1` takes the free width and pushes the close button to the end. The body
 * padding applies only to the built-in scroll view, so content with `ownScroll` sets its own.
 */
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
