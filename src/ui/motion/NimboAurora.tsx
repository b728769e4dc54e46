import { StyleSheet, useWindowDimensions, View, type ViewStyle } from 'react-native';
import { Circle, Defs, RadialGradient, Stop, Svg } from 'react-native-svg';
import { useThemeColors } from '#/ui/theme/useThemedStyles';

/** The soft glow of the theme's two colours behind a screen. */
export function NimboAurora({ intensity = 1 }: { intensity?: number }) {
  const { width, height } = useWindowDimensions();
  const { primary, secondary } = useThemeColors();
  const first = 1.25 * width;
  const second = 1.05 * width;
  return (
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.layer, { opacity: 0.16 * intensity }]}>
      <Glow color={primary} diameter={first} place={{ top: -0.35 * first, right: -0.3 * first }} />
      <Glow color={secondary} diameter={second} place={{ top: 0.45 * height, left: -0.42 * second }} />
    </View>
  );
}

function Glow({ color, diameter, place }: { color: string; diameter: number; place: ViewStyle }) {
  // SVG gradient ids are global to the page, so each colour and size needs its own.
  const gradient = `kzAurora-${color.replace(/[^a-z0-9]/gi, '')}-${diameter}`;
  const middle = diameter / 2;
  return (
    <View style={[styles.glow, place]}>
      <Svg width={diameter} height={diameter}>
        <Defs>
          <RadialGradient id={gradient} cx="50%" cy="50%" rx="50%" ry="50%">
            <Stop offset="0%" stopColor={color} stopOpacity={0.5} />
            <Stop offset="70%" stopColor={color} stopOpacity={0.125} />
            <Stop offset="100%" stopColor={color} stopOpacity={0} />
          </RadialGradient>
        </Defs>
        <Circle cx={middle} cy={middle} r={middle} fill={`url(#${gradient})`} />
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { overflow: 'hidden', pointerEvents: 'none' },
  glow: { position: 'absolute' },
});
