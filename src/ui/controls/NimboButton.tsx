import { ActivityIndicator, type StyleProp, Text, View, type ViewStyle } from 'react-native';
import { type ThemeColors, withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { accessibleLabel } from './accessibleLabel';
import { NimboPressable } from './NimboPressable';

export type NimboButtonKind = 'primary' | 'secondary' | 'danger' | 'text';

export interface NimboButtonProps {
  label: string;
  onPress?: () => void;
  kind?: NimboButtonKind;
  icon?: Icon;
  /** Shows a spinner and takes no presses. */
  busy?: boolean;
  disabled?: boolean;
  /** Draws a text button in grey. */
  muted?: boolean;
  style?: StyleProp<ViewStyle>;
  testID?: string;
  /** A longer label for screen readers. */
  accessibilityLabel?: string;
}

const contentColor = (colors: ThemeColors, muted: boolean): Record<NimboButtonKind, string> => ({
  primary: colors.textDark,
  secondary: colors.text,
  danger: colors.error,
  text: muted ? colors.textSecondary : colors.primary,
});

export function NimboButton({
  label,
  onPress,
  kind = 'primary',
  icon: Icon,
  busy = false,
  disabled = false,
  muted = false,
  style,
  testID,
  accessibilityLabel = label,
}: NimboButtonProps) {
  const styles = useThemedStyles(themedStyles);
  const color = contentColor(useThemeColors(), muted)[kind];
  const blocked = busy || disabled;

  return (
    <NimboPressable
      role="button"
      aria-label={accessibleLabel(label, accessibilityLabel)}
      aria-busy={busy}
      // A disabled button would lose focus, and keyboard users would have to start over after every wait.
      {...(busy ? { 'aria-disabled': true } : { disabled })}
      haptic={kind === 'primary' && !busy ? 'selection' : undefined}
      onPress={() => {
        if (!busy) onPress?.();
      }}
      style={[styles.button, styles[kind], blocked && styles.blocked, style]}
      testID={testID}
    >
      {busy ? (
        <ActivityIndicator size="small" color={color} />
      ) : (
        <View style={styles.content}>
          {Icon && <Icon size={17} color={color} strokeWidth={2.1} />}
          <Text
            numberOfLines={kind === 'text' ? 2 : 1}
            style={[styles.label, kind === 'text' && styles.textLabel, { color }]}
          >
            {label}
          </Text>
        </View>
      )}
    </NimboPressable>
  );
}

const themedStyles = themed((colors) => ({
  button: {
    minHeight: 46,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: spacing.lg,
    borderRadius: radius.full,
  },
  primary: { backgroundColor: colors.primary },
  secondary: { backgroundColor: colors.buttonSlate },
  danger: { backgroundColor: withAlpha(colors.error, 0.1) },
  text: { minHeight: 44, paddingHorizontal: spacing.sm },
  blocked: { opacity: 0.55 },
  content: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.sm, maxWidth: '100%' },
  label: { flexShrink: 1, fontSize: 15, fontWeight: '800' },
  textLabel: { fontSize: 14, fontWeight: '700' },
}));
