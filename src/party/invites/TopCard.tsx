import type { ReactNode } from 'react';
import { View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { RoundButton } from '#/ui/form/RoundButton';
import { X } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface TopCardProps {
  role: 'alert' | 'status';
  /** Part of the layout, instead of an overlay. */
  inFlow?: boolean;
  /** Undefined if the card requires a decision. */
  onDismiss?: () => void;
  children: ReactNode;
}

/** A card with a request, an invite or a notice, by default as an overlay at the top of the screen. */
export function TopCard({ role, inFlow = false, onDismiss, children }: TopCardProps) {
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  return (
    <View role={role} style={[styles.place, !inFlow && [styles.over, { top: insets.top + spacing.sm }]]}>
      <NimboIn distance={-24} duration={320} style={styles.card}>
        {children}
        {onDismiss && <RoundButton icon={X} label={t('Dismiss')} size={30} bare onPress={onDismiss} />}
      </NimboIn>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  place: { alignItems: 'center', pointerEvents: 'box-none' },
  over: { position: 'absolute', left: spacing.md, right: spacing.md },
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
}));
