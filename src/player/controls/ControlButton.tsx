import { StyleSheet, Text } from 'react-native';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import type { Icon } from '#/ui/icons/drawnIcon';
import { radius } from '#/ui/theme/layoutTokens';

interface ControlButtonProps {
  label: string;
  icon?: Icon;
  /** Shown if there is no icon. */
  text?: string;
  size?: number;
  expanded?: boolean;
  /** Only changes the look, so that the button keeps the focus. The caller ignores the presses. */
  disabled?: boolean;
  onPress: () => void;
}

export function ControlButton({ label, icon: Icon, text, size = 22, expanded, disabled, onPress }: ControlButtonProps) {
  return (
    <NimboPressable
      role="button"
      aria-label={label}
      aria-expanded={expanded}
      aria-disabled={disabled}
      pressScale={0.88}
      onPress={onPress}
      style={[styles.button, disabled && styles.disabled]}
    >
      {Icon ? <Icon size={size} color="#fff" strokeWidth={2} /> : <Text style={styles.text}>{text}</Text>}
    </NimboPressable>
  );
}

const styles = StyleSheet.create({
  button: {
    minWidth: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
  },
  disabled: { opacity: 0.4 },
  text: { paddingHorizontal: 6, color: '#fff', fontSize: 15, fontWeight: '800' },
});
