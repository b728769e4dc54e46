import { Pressable } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';

interface RoundButtonProps {
  icon: Icon;
  /** Spoken: the button shows only its icon. */
  label: string;
  onPress: () => void;
  size?: number;
  /** How far beyond its edges it can be hit. */
  reach?: number;
  /** Without a ground of its own, as inside a field. */
  bare?: boolean;
  /** Of the icon, where it tells what the button does: accept, remove. */
  color?: string;
}

/** A small round button that shows an icon alone: back, close, show the password. */
export function RoundButton({
  icon: ButtonIcon,
  label,
  onPress,
  size = 40,
  reach = Math.max(0, (48 - size) / 2),
  bare = false,
  color,
}: RoundButtonProps) {
  const styles = useThemedStyles(themedStyles);
  const { text, textSecondary } = useThemeColors();
  return (
    <Pressable
      role="button"
      aria-label={label}
      hitSlop={reach}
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
