/*
 * Starts the winter season on mount, applies the look for the given profile, and shows a toast
 * above the tab bar while the season state asks for one. The toast holds no visibility state: both
 * a press and the timer call `dismissWinterToast`, and the host removes it when `useWinter`
 * reports the change.
 */
import { useEffect } from 'react';
import { Image, Pressable, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView } from '#/platform/views/MovingView';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { brandImage } from '../brand/brandImages';
import { X } from '../icons/icons';
import { useApplyWinterLook } from './useApplyWinterLook';
import { dismissWinterToast, startWinterSeason, useWinter } from './winterSeason';

const TOAST_MS = 5000;
const ABOVE_TAB_BAR = 84;

/** Runs the winter season for the active profile and shows its toast. Mounted once, over the navigator. */
export function WinterHost({ profileId }: { profileId: string | null }) {
  const { toast, render } = useWinter();
  // The empty dependency list starts the season once per mount, not again for each profile. React
  // runs whatever function `startWinterSeason` returns as the cleanup on unmount.
  useEffect(startWinterSeason, []);
  useApplyWinterLook(profileId);
  // The toast says that the look is on, so it is hidden whenever the look isn't rendered.
  return toast && render ? <WinterToast /> : null;
}

const RISE = { distance: 16, duration: motion.durations.base, delay: 0, curve: motion.emphasizedDecelerate };

function WinterToast() {
  const styles = useThemedStyles(toastStyles);
  const { textSecondary } = useThemeColors();
  const insets = useSafeAreaInsets();
  const reducedMotion = useReducedMotion();

  // The countdown starts when the toast mounts, and later renders don't restart it. Clearing the
  // timer keeps it from firing after a press has already closed the toast.
  useEffect(() => {
    const timer = setTimeout(dismissWinterToast, TOAST_MS);
    return () => clearTimeout(timer);
  }, []);

  return (
    <View style={[styles.place, { bottom: insets.bottom + ABOVE_TAB_BAR }]}>
      <EnteringView entrance={reducedMotion ? null : RISE} style={styles.width}>
        <Pressable role="alert" accessibilityHint={t('Tap to close')} onPress={dismissWinterToast} style={styles.toast}>
          <Image source={brandImage('mark', 'winter')} style={styles.mark} aria-hidden />
          <Text style={styles.text}>
            {t('The Christmas theme is on for the holidays. Change it any time in Themes.')}
          </Text>
          <X size={16} color={textSecondary} aria-label={t('Close')} />
        </Pressable>
      </EnteringView>
    </View>
  );
}

/**
 * `box-none` lets touches beside the toast reach the screen below, while the toast itself stays
 * pressable. On wide windows it stops growing at 480 and is centred.
 */
const toastStyles = themed((colors) => ({
  place: {
    position: 'absolute',
    left: spacing.lg,
    right: spacing.lg,
    zIndex: 50,
    alignItems: 'center',
    pointerEvents: 'box-none',
  },
  width: { width: '100%', maxWidth: 480 },
  toast: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.md,
    paddingVertical: spacing.md,
    paddingHorizontal: spacing.lg,
    borderRadius: radius.lg,
    borderWidth: 1,
    borderColor: colors.popupBorder,
    backgroundColor: colors.elevatedBackground,
  },
  mark: { width: 32, height: 32 },
  text: { flex: 1, color: colors.text, fontSize: 14, lineHeight: 19 },
}));
