import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { Icon } from './drawnIcon';

interface IconCircleProps {
  icon: Icon;
  size: number;
  iconSize: number;
  strokeWidth?: number;
  /** Replaces the theme's accent colour. */
  tint?: { color: string; fill: string };
  style?: StyleProp<ViewStyle>;
}

/** An icon on a tinted disc, at the head of a dialog or a notice. */
export function IconCircle({ icon: CircleIcon, size, iconSize, tint, style, ...line }: IconCircleProps) {
  const { primary, primaryMuted } = useThemeColors();
  return (
    <View style={[styles.circle, { width: size, height: size, backgroundColor: tint?.fill ?? primaryMuted }, style]}>
      <CircleIcon size={iconSize} color={tint?.color ?? primary} {...line} />
    </View>
  );
}

const styles = StyleSheet.create({
  circle: { alignItems: 'center', justifyContent: 'center', borderRadius: radius.full },
});
