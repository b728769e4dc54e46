import { StyleSheet, View } from 'react-native';
import { Circle, Svg } from 'react-native-svg';
import { Check } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';

const SIZE = 15;
const RING = { cx: 10, cy: 10, r: 8, strokeWidth: 2.6, fill: 'none' };
const CIRCUMFERENCE = 2 * Math.PI * RING.r;

/** Shows how much of a season is watched. `on`: whether the season's tab is selected. */
export function SeasonRing({ percent, on }: { percent: number; on: boolean }) {
  const { primary, textDark } = useThemeColors();
  return (
    <Svg width={SIZE} height={SIZE} viewBox="0 0 20 20" style={styles.fromTop}>
      <Circle {...RING} stroke={on ? 'rgba(0, 0, 0, 0.22)' : 'rgba(255, 255, 255, 0.18)'} />
      <Circle
        {...RING}
        stroke={on ? textDark : primary}
        strokeLinecap="round"
        strokeDasharray={[(CIRCUMFERENCE * percent) / 100, CIRCUMFERENCE]}
      />
    </Svg>
  );
}

export function SeasonTick({ on }: { on: boolean }) {
  const { primary, textDark } = useThemeColors();
  return (
    <View style={[styles.tick, { backgroundColor: on ? textDark : primary }]}>
      <Check size={Math.round(SIZE * 0.66)} strokeWidth={3.2} color={on ? primary : textDark} />
    </View>
  );
}

const styles = StyleSheet.create({
  fromTop: { transform: [{ rotate: '-90deg' }] },
  tick: { width: SIZE, height: SIZE, alignItems: 'center', justifyContent: 'center', borderRadius: radius.full },
});
