import type { BezierCurve } from '#/platform/views/transitions';

const curve = (x1: number, y1: number, x2: number, y2: number): BezierCurve => ({ x1, y1, x2, y2 });

const standardEase = curve(0.2, 0, 0, 1);

/** Animation springs, curves and durations in milliseconds. */
export const motion = {
  springs: {
    settle: { damping: 22, stiffness: 220, mass: 0.8 },
    press: { damping: 20, stiffness: 420, mass: 0.5 },
  },
  durations: { fast: 140, base: 240, slow: 420, drift: 850 },
  nimboEase: curve(0.22, 1, 0.36, 1),
  emphasizedDecelerate: curve(0.05, 0.7, 0.1, 1),
  emphasizedAccelerate: curve(0.3, 0, 0.8, 0.15),
  linear: curve(0, 0, 1, 1),
  ease: curve(0.25, 0.1, 0.25, 1),
  easeIn: curve(0.42, 0, 1, 1),
  easeOut: curve(0, 0, 0.58, 1),
  easeInOut: curve(0.42, 0, 0.58, 1),
  quadraticEaseOut: curve(1 / 3, 2 / 3, 2 / 3, 1),
  standardEase,
  fadeEase: standardEase,
  /** How far a side panel slides. */
  overlayTravel: 40,
  dialogDurations: { in: 220, out: 150 },
  overlayDurations: { in: 260, out: 180, indicator: 260 },
  /** Delay of the list item at `index`, limited to `cap` steps. */
  stagger: (index: number, step = 45, cap = 8): number => Math.min(index, cap) * step,
} as const;
