import { type ReactNode, useState } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView } from '#/platform/views/MovingView';
import { motion } from '#/ui/theme/motion';

interface NimboInProps {
  children: ReactNode;
  /** Position in a group whose members appear one after another. */
  index?: number;
  /** Added to the delay that `index` gives. */
  delay?: number;
  distance?: number;
  duration?: number;
  style?: StyleProp<ViewStyle>;
}

/** Fades its content in and moves it up into place, once, on mount. */
export function NimboIn({
  children,
  index = 0,
  delay = 0,
  distance = 14,
  duration = motion.durations.slow,
  style,
}: NimboInProps) {
  const still = useReducedMotion();
  const [entrance] = useState(() =>
    still ? null : { distance, duration, delay: delay + motion.stagger(index), curve: motion.nimboEase },
  );
  return (
    <EnteringView entrance={entrance} style={style}>
      {children}
    </EnteringView>
  );
}
