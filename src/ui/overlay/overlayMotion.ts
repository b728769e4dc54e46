import type { ViewStyle } from 'react-native';
import { isRightToLeft } from '#/platform/device/locales';
import { type BezierCurve, type TimingCurve, transition } from '#/platform/views/transitions';
import { motion } from '#/ui/theme/motion';

export type OverlayVariant = 'sheet' | 'dialog' | 'panel' | 'raw';

/**
 * placing: laid out, but still invisible. entering: animating in, and at rest afterwards. open: shown without an
 * animation. leaving: animating out; no longer counts as open.
 */
export type OverlayPhase = 'closed' | 'placing' | 'entering' | 'open' | 'leaving';

export const isOpenPhase = (phase: OverlayPhase): boolean => phase !== 'closed' && phase !== 'leaving';

export const overlayTimings = (variant: OverlayVariant): { in: number; out: number } =>
  variant === 'dialog' ? motion.dialogDurations : motion.overlayDurations;

/** Opacity of an open overlay. Slightly below 1, which avoids a repaint at the end of the animation. */
const OPEN_REST = 254 / 255;

/** Applies `shape` to the progress of a Bézier curve. Returns points for a CSS `linear()` easing. */
function shaped({ x1, y1, x2, y2 }: BezierCurve, shape: (progress: number) => number): TimingCurve {
  const steps = 24;
  const points = Array.from({ length: steps + 1 }, (_, step) => {
    const u = step / steps;
    const at = (first: number, second: number) => 3 * (1 - u) ** 2 * u * first + 3 * (1 - u) * u ** 2 * second + u ** 3;
    return [shape(at(y1, y2)), at(x1, x2)] as const;
  });
  return { points };
}

/** The fade and the movement both end slightly before the curve does. The movement also slows down towards its end. */
const fades = (progress: number) => Math.min(1, progress / 0.97);
const travels = (progress: number) => 1 - (1 - Math.min(1, progress / 0.9)) ** 2;

const SCRIM_FADE = shaped(motion.fadeEase, fades);
const ENTER = {
  opacity: shaped(motion.emphasizedDecelerate, fades),
  transform: shaped(motion.emphasizedDecelerate, travels),
};
const ENTER_PANEL = { opacity: SCRIM_FADE, transform: shaped(motion.fadeEase, travels) };
const LEAVING_FADE = { x1: 0.4, y1: 0, x2: 0.6, y2: 1 };
const LEAVE = { opacity: LEAVING_FADE, transform: motion.emphasizedAccelerate };

type Transform = Exclude<ViewStyle['transform'], string | undefined>;

type Poses = Record<'before' | 'open' | 'after', Transform>;

const panelPoses = (travel: number): Poses => ({
  before: [{ translateX: travel }],
  open: [{ translateX: 0 }],
  after: [{ translateX: travel }],
});

/** For right-to-left languages, in which side panels open on the left. */
const PANEL_AT_LEFT = panelPoses(-motion.overlayTravel);

const POSES: Record<OverlayVariant, Poses> = {
  sheet: { before: [{ translateY: 56 }], open: [{ translateY: 0 }], after: [{ translateY: 56 }] },
  dialog: { before: [{ scale: 0.92 }], open: [{ scale: 1 }], after: [{ scale: 0.96 }] },
  panel: panelPoses(motion.overlayTravel),
  raw: {
    before: [{ translateY: -8 }, { scale: 0.97 }],
    open: [{ translateY: 0 }, { scale: 1 }],
    after: [{ translateY: -8 }, { scale: 1 }],
  },
};

export function surfaceMotion(variant: OverlayVariant, phase: OverlayPhase): ViewStyle {
  const pose = variant === 'panel' && isRightToLeft() ? PANEL_AT_LEFT : POSES[variant];
  const { in: enter, out } = overlayTimings(variant);
  const open = { opacity: OPEN_REST, transform: pose.open };
  switch (phase) {
    case 'entering':
      return { ...open, ...transition(enter, variant === 'panel' ? ENTER_PANEL : ENTER) };
    case 'open':
      return open;
    case 'leaving':
      return { opacity: 0, transform: pose.after, ...transition(out, LEAVE) };
    default:
      return { opacity: 0, transform: pose.before };
  }
}

export function scrimMotion(variant: OverlayVariant, phase: OverlayPhase): ViewStyle {
  const { in: enter, out } = overlayTimings(variant);
  const opacity = isOpenPhase(phase) && phase !== 'placing' ? OPEN_REST : 0;
  if (phase === 'entering') return { opacity, ...transition(enter, { opacity: SCRIM_FADE }) };
  return phase === 'leaving' ? { opacity, ...transition(out, { opacity: LEAVING_FADE }) } : { opacity };
}
