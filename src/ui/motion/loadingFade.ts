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

/** Returns a placeholder's entrance, or null with reduced motion. */
export function useLoadingFade(still: boolean): Entrance | null {
  // The first value is kept, so that visible placeholders don't fade in when reduced motion is switched off.
  const [fade] = useState(still ? null : FADE);
  return still ? null : fade;
}
