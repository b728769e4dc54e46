import { type ReactNode, useState } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView, type Entrance } from '#/platform/views/MovingView';
import { motion } from '#/ui/theme/motion';

interface NimboSwapProps {
  /** Must change with the content. */
  swapKey: string | number;
  children: ReactNode;
  distance?: number;
  duration?: number;
  style?: StyleProp<ViewStyle>;
}

/** Plays a short entrance for content that is replaced in place. The children stay mounted. */
export function NimboSwap({
  swapKey,
  children,
  distance = 10,
  duration = motion.durations.base,
  style,
}: NimboSwapProps) {
  const still = useReducedMotion();
  const [shownKey, setShownKey] = useState(swapKey);
  const [entrance, setEntrance] = useState<Entrance | null>(null);
  if (swapKey !== shownKey) {
    setShownKey(swapKey);
    setEntrance(still ? null : { distance, duration, delay: 0, curve: motion.nimboEase });
  }
  return (
    <EnteringView entrance={entrance} style={style}>
      {children}
    </EnteringView>
  );
}
