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
/** Pull distance that triggers a refresh. */
const REFRESH_DISTANCE = 110;

interface PullToRefreshProps {
  refreshing: boolean;
  onRefresh: () => void;
  /** Distance of the resting indicator from the top. */
  offset?: number;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Refreshes the list inside it when that is pulled down from the top. */
export function PullToRefresh({ refreshing, onRefresh, offset = 16, style, children }: PullToRefreshProps) {
  const { primary } = useThemeColors();
  const view = useRef<ComponentRef<typeof View>>(null);
  const [isShown, setShown] = useState(false);
  /** Pull distance as a multiple of `REFRESH_DISTANCE`; 1 during a refresh. */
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
    pull.set(distance / REFRESH_DISTANCE);
  });
  const release = useEffectEvent((distance: number) => {
    if (refreshing) return;
    if (distance < REFRESH_DISTANCE) return settle(0);
    settle(1);
    onRefresh();
  });
  useEffect(() => onPullFromTop(view.current, { onPull: follow, onRelease: release }), []);

  // A refresh that wasn't started by pulling shows the indicator too. It hides when `refreshing` ends.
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
