import { type ComponentRef, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { ActivityIndicator, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import Animated, {
  Extrapolation,
  interpolate,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated';
import { scheduleOnRN } from 'react-native-worklets';
import { onPullFromTop } from '#/platform/input/pullFromTop';
import { easingOf } from '#/ui/motion/easingOf';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { RefreshCw } from '../icons/icons';

const SETTLING = easingOf(motion.nimboEase);
const SIZE = 40;
/** How far the finger moves until letting go refreshes, and how far the mark comes down with it. */
const ENOUGH = 110;

interface PullToRefreshProps {
  refreshing: boolean;
  onRefresh: () => void;
  /** Where the mark rests, from the top. */
  offset?: number;
  style?: StyleProp<ViewStyle>;
  /** The list. */
  children: ReactNode;
}

/** Around a list: pulling it down at its top asks for everything anew. */
export function PullToRefresh({ refreshing, onRefresh, offset = 16, style, children }: PullToRefreshProps) {
  const { primary } = useThemeColors();
  const view = useRef<ComponentRef<typeof View>>(null);
  const [isShown, setShown] = useState(false);
  /** 1 is enough. */
  const pull = useSharedValue(0);
  const settle = (to: number) => {
    const hide = () => setShown(false);
    pull.set(
      withTiming(to, { duration: motion.durations.slow, easing: SETTLING }, (isFinished) => {
        'worklet';
        if (isFinished && to === 0) scheduleOnRN(hide);
      }),
    );
  };

  const follow = useEffectEvent((distance: number) => {
    if (refreshing) return;
    setShown(true);
    pull.set(distance / ENOUGH);
  });
  const release = useEffectEvent((distance: number) => {
    if (refreshing) return;
    if (distance < ENOUGH) return settle(0);
    settle(1);
    onRefresh();
  });
  useEffect(() => onPullFromTop(view.current, { onPull: follow, onRelease: release }), []);

  // Asked for in another way, the mark comes by itself; and it always goes with the end of the work.
  if (refreshing && !isShown) setShown(true);
  const move = useEffectEvent(settle);
  useEffect(() => move(refreshing ? 1 : 0), [refreshing]);

  const place = useAnimatedStyle(() => {
    const way = interpolate(pull.get(), [0, 1, 2.5], [0, 1, 1.4], Extrapolation.CLAMP);
    return {
      opacity: Math.min(1, way * 1.5),
      transform: [{ translateY: way * (offset + SIZE) - SIZE }, { rotate: `${way * 270}deg` }],
    };
  });

  return (
    <View ref={view} style={[styles.whole, style]}>
      {children}
      <Animated.View style={[styles.mark, place]}>
        {refreshing ? (
          <ActivityIndicator size="small" color={primary} />
        ) : (
          isShown && <RefreshCw size={18} color={primary} />
        )}
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  whole: { flex: 1 },
  mark: {
    position: 'absolute',
    top: 0,
    alignSelf: 'center',
    alignItems: 'center',
    justifyContent: 'center',
    width: SIZE,
    height: SIZE,
    borderRadius: radius.full,
    backgroundColor: '#181821',
    pointerEvents: 'none',
  },
});
