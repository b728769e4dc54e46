import { useState } from 'react';
import type { Entrance } from '#/platform/views/MovingView';
import { motion } from '#/ui/theme/motion';

/** A quick fade keeps placeholders from popping up. */
const FADE: Entrance = {
  distance: 0,
  duration: motion.durations.fast,
  delay: 0,
  curve: motion.quadraticEaseOut,
};

/** A placeholder's entrance. Null with reduced motion, even if that is switched on later. */
export function useLoadingFade(still: boolean): Entrance | null {
  const [fade] = useState(still ? null : FADE);
  return still ? null : fade;
}
