import { type ComponentProps, useRef } from 'react';
import { Pressable, type StyleProp, type ViewStyle } from 'react-native';
import { useReducedMotion } from '#/platform/device/motion';
import { haptic as giveHaptic } from '#/platform/input/haptics';
import { scaleView } from '#/platform/views/MovingView';
import { motion } from '#/ui/theme/motion';
import { springCurve } from '../motion/springCurve';

interface NimboPressableProps extends Omit<ComponentProps<typeof Pressable>, 'style'> {
  pressScale?: number;
  haptic?: 'light' | 'selection';
  style?: StyleProp<ViewStyle>;
}

const PRESS = springCurve(motion.springs.press);
const SETTLE = springCurve(motion.springs.settle);

/** Shrinks slightly while pressed. Animates without re-rendering, since screens have many of these. */
export function NimboPressable({
  pressScale = 0.965,
  haptic,
  onPressIn,
  onPressOut,
  ...pressable
}: NimboPressableProps) {
  const still = useReducedMotion();
  const shrunk = useRef<unknown>(null);

  return (
    <Pressable
      {...pressable}
      onPressIn={(event) => {
        if (!still) {
          shrunk.current = event.currentTarget;
          scaleView(shrunk.current, pressScale, PRESS);
        }
        if (haptic) giveHaptic(haptic);
        onPressIn?.(event);
      }}
      onPressOut={(event) => {
        if (shrunk.current) scaleView(shrunk.current, 1, SETTLE);
        shrunk.current = null;
        onPressOut?.(event);
      }}
    />
  );
}
