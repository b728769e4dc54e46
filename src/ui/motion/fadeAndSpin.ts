import { animation } from '#/platform/views/animations';
import type { TimingCurve } from '#/platform/views/transitions';
import { motion } from '#/ui/theme/motion';

export const fadeIn = (duration: number, curve: TimingCurve = motion.ease) =>
  animation({ from: { opacity: 0 } }, { duration, curve });

export const SPINNING = animation(
  { from: { transform: [{ rotate: '0deg' }] }, to: { transform: [{ rotate: '360deg' }] } },
  { duration: 900, curve: motion.linear, atEnd: 'repeat' },
);
