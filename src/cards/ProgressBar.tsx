/*
 * Draws a bar whose fill takes `progress` percent of the track's width in the theme's primary
 * colour, with the candy cane style on top while `render` is truthy.
 */
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { KEEPS_COLORS } from '#/platform/views/viewStyles';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { CANDY_CANE_STYLE } from '#/ui/winter/candyCane';
import { useWinter } from '#/ui/winter/winterSeason';

interface ProgressBarProps {
  /** Percent. */
  progress: number;
  height?: number;
  /**
   * Comes after `height` in the style array, so a height given here wins.
   */
  style?: StyleProp<ViewStyle>;
}

export function ProgressBar({ progress, height = 4, style }: ProgressBarProps) {
  const { primary } = useThemeColors();
  const { render } = useWinter();
  return (
    <View {...KEEPS_COLORS} style={[styles.track, { height }, style]}>
      <View style={[styles.fill, { width: `${progress}%`, backgroundColor: primary }, render && CANDY_CANE_STYLE]} />
    </View>
  );
}

/**
 * The track's hidden overflow clips the fill to the rounded ends.
 */
const styles = StyleSheet.create({
  track: { overflow: 'hidden', borderRadius: radius.full, backgroundColor: 'rgba(255, 255, 255, 0.3)' },
  fill: { height: '100%', borderRadius: radius.full },
});
