import { Pressable, type StyleProp, StyleSheet, Text, type ViewStyle } from 'react-native';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';

/** Red for destructive actions, the same in every theme. */
export const dangerColors = {
  color: '#FF6B6B',
  fill: 'rgba(255, 107, 107, 0.12)',
  border: 'rgba(255, 107, 107, 0.28)',
} as const;

/** `confirm` and `decline` are for dialogs, `action` and `cancel` for sheets. */
type ChoiceKind = 'confirm' | 'decline' | 'action' | 'cancel';

interface ChoiceButtonProps {
  kind: ChoiceKind;
  label: string;
  icon?: Icon;
  destructive?: boolean;
  disabled?: boolean;
  onPress: () => void;
  style?: StyleProp<ViewStyle>;
}

/** A full-width button in a dialog or sheet. */
export function ChoiceButton({
  kind,
  label,
  icon: ButtonIcon,
  destructive,
  disabled = false,
  onPress,
  style,
}: ChoiceButtonProps) {
  const { primary, textDark, popupButton } = useThemeColors();
  const looks = {
    confirm: { fill: primary, border: primary, color: textDark },
    decline: { fill: popupButton, border: undefined, color: '#fff' },
    action: { fill: 'rgba(255, 255, 255, 0.07)', border: 'rgba(255, 255, 255, 0.08)', color: '#fff' },
    cancel: { fill: 'rgba(255, 255, 255, 0.04)', border: undefined, color: colors.textSecondary },
  };
  const look = destructive ? dangerColors : looks[kind];
  return (
    <Pressable
      role="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        (kind === 'action' || kind === 'cancel') && styles.inSheet,
        { backgroundColor: look.fill },
        look.border !== undefined && { borderWidth: 1, borderColor: look.border },
        (pressed || disabled) && styles.pressed,
        style,
      ]}
    >
      {ButtonIcon && <ButtonIcon size={18} strokeWidth={2} color={look.color} />}
      <Text style={[styles.label, kind === 'action' && styles.actionLabel, { color: look.color }]}>{label}</Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    alignSelf: 'stretch',
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 10,
    minHeight: 50,
    paddingVertical: 12,
    paddingHorizontal: 16,
    borderRadius: radius.full,
  },
  inSheet: { minHeight: 52 },
  pressed: { opacity: 0.6 },
  label: { flexShrink: 1, fontSize: 15, fontWeight: '700', textAlign: 'center' },
  actionLabel: { fontWeight: '600' },
});
