import { Pressable, StyleSheet } from 'react-native';
import Animated, { css } from 'react-native-reanimated';
import { useReducedMotion } from '#/platform/device/motion';
import { RefreshCw } from '#/ui/icons/icons';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';

const SOURCES_REFRESH_LABEL = 'Refresh sources';

const SPIN = {
  animationName: css.keyframes({
    from: { transform: [{ rotate: '0deg' }] },
    to: { transform: [{ rotate: '360deg' }] },
  }),
  animationDuration: 900,
  animationIterationCount: 'infinite',
  animationTimingFunction: 'linear',
} as const;

export function SourcesRefreshButton({ spinning, onPress }: { spinning: boolean; onPress: () => void }) {
  const still = useReducedMotion();
  return (
    <Pressable
      role="button"
      aria-label={SOURCES_REFRESH_LABEL}
      aria-busy={spinning}
      hitSlop={4}
      onPress={onPress}
      style={styles.button}
    >
      <Animated.View style={spinning && !still ? SPIN : null}>
        <RefreshCw size={15} color={colors.text} />
      </Animated.View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: 34,
    height: 34,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: 'rgba(255,255,255,0.16)',
    borderRadius: radius.full,
    backgroundColor: 'rgba(0,0,0,0.35)',
  },
});
