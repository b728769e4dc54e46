import { Pressable } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';

interface RoundButtonProps {
  icon: Icon;
  /** Accessible name, since the button shows only its icon. */
  label: string;
  onPress: () => void;
  size?: number;
  hitSlop?: number;
  /** No background, for use inside a field. */
  bare?: boolean;
  /** Icon colour, for buttons such as accept and remove. */
  color?: string;
}

/** A small round button that shows an icon alone: back, close, show the password. */
export function RoundButton({
  icon: ButtonIcon,
  label,
  onPress,
  size = 40,
  hitSlop = Math.max(0, (48 - size) / 2),
  bare = false,
  color,
}: RoundButtonProps) {
  const styles = useThemedStyles(themedStyles);
  const { text, textSecondary } = useThemeColors();
  return (
    <Pressable
      role="button"
      aria-label={label}
      hitSlop={hitSlop}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { width: size, height: size },
        !bare && styles.ground,
        pressed && styles.pressed,
      ]}
    >
      <ButtonIcon size={Math.round(size / 2)} color={color ?? (bare ? textSecondary : text)} />
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  button: { alignItems: 'center', justifyContent: 'center', borderRadius: radius.full },
  ground: { backgroundColor: colors.buttonSlate },
  pressed: { opacity: 0.6 },
}));
