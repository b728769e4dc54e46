import { type ComponentProps, useState } from 'react';
import { Pressable, type StyleProp, type ViewStyle } from 'react-native';
import Animated, { type CSSStyle } from 'react-native-reanimated';
import { haptic as giveHaptic } from '#/platform/haptics';
import { useReducedMotion } from '#/platform/motion';
import { motion } from '../motion';
import { springCurve } from '../motion/springCurve';

export interface NimboPressableProps extends Omit<ComponentProps<typeof Pressable>, 'style'> {
  /** What the surface shrinks to under the finger. */
  pressScale?: number;
  /** Felt when the finger goes down. */
  haptic?: 'light' | 'selection';
  style?: StyleProp<ViewStyle>;
}

const AnimatedPressable = Animated.createAnimatedComponent(Pressable);

/** A surface that gives way a little under the finger. */
export function NimboPressable({
  pressScale = 0.965,
  haptic,
  style,
  onPressIn,
  onPressOut,
  ...pressable
}: NimboPressableProps) {
  const still = useReducedMotion();
  const [pressed, setPressed] = useState(false);

  return (
    <AnimatedPressable
      {...pressable}
      onPressIn={(event) => {
        setPressed(true);
        if (haptic) giveHaptic(haptic);
        onPressIn?.(event);
      }}
      onPressOut={(event) => {
        setPressed(false);
        onPressOut?.(event);
      }}
      style={[style, !still && (pressed ? [pressing, { transform: [{ scale: pressScale }] }] : settling)]}
    />
  );
}

const pressing: CSSStyle<ViewStyle> = { transitionProperty: 'transform', ...springCurve(motion.springs.press) };
const settling: CSSStyle<ViewStyle> = { transitionProperty: 'transform', ...springCurve(motion.springs.settle) };
