import { useState } from 'react';
import type { Entrance } from '#/platform/views/MovingView';
import { motion } from '#/ui/theme/motion';

/** Placeholders fade in quickly, so that they do not pop. */
const FADE: Entrance = {
  distance: 0,
  duration: motion.durations.fast,
  delay: 0,
  curve: motion.quadraticEaseOut,
};

/** The entrance of a placeholder: none where less motion is wanted, also when that is asked for on its way. */
export function useLoadingFade(still: boolean): Entrance | null {
  const [fade] = useState(still ? null : FADE);
  return still ? null : fade;
}
