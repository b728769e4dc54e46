import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import type { Icon } from '#/ui/icons/drawnIcon';
import { FitLabel } from '#/ui/text/FitLabel';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useDetailsLayout } from '../../detailsLayout';
import { actionStyles } from './pageStyles';

interface ActionPillProps {
  icon: Icon;
  text: string;
  /** Describes the action for screen readers. */
  label: string;
  isOn?: boolean;
  disabled?: boolean;
  onPress: () => void;
}

export function ActionPill({ icon: PillIcon, text, label, isOn = false, disabled = false, onPress }: ActionPillProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const { hasFreeLine } = useDetailsLayout();
  const color = isOn ? colors.primary : colors.text;
  return (
    <NimboPressable
      role="button"
      aria-label={accessibleLabel(text, label)}
      haptic="selection"
      disabled={disabled}
      onPress={onPress}
      style={[actionStyles(hasFreeLine).pill, styles.pill, isOn && styles.on, disabled && styles.disabled]}
    >
      <PillIcon size={17} color={color} />
      <FitLabel style={[styles.text, { color }]}>{text}</FitLabel>
    </NimboPressable>
  );
}

const themedStyles = themed((colors) => ({
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  on: { backgroundColor: colors.primaryMuted },
  disabled: { opacity: 0.45 },
  text: { flexShrink: 1, fontSize: 14, fontWeight: '700' },
}));
