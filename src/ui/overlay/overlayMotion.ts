import type { ViewStyle } from 'react-native';
import { type CSSStyle, cubicBezier, linear } from 'react-native-reanimated';
import { isRightToLeft } from '#/platform/device/locales';
import { motion } from '#/ui/theme/motion';

export type OverlayVariant = 'sheet' | 'dialog' | 'panel' | 'raw';

/**
 * placing: laid out, but still unseen. entering: on its way in. open: at rest, put there without a movement.
 * leaving: on its way out, and no longer open for anybody.
 */
export type OverlayPhase = 'closed' | 'placing' | 'entering' | 'open' | 'leaving';

export const isOpenPhase = (phase: OverlayPhase): boolean => phase !== 'closed' && phase !== 'leaving';

export const overlayTimings = (variant: OverlayVariant): { in: number; out: number } =>
  variant === 'dialog' ? motion.dialogDurations : motion.overlayDurations;

/** Never quite opaque, so that the moving layer is not drawn anew in the moment it comes to rest. */
const OPEN_REST = 254 / 255;

type Curve = Pick<ReturnType<typeof cubicBezier>, 'x1' | 'y1' | 'x2' | 'y2'>;

/** A timing curve whose progress goes through `shape`, as a line of points that the browser runs on its own. */
function shaped({ x1, y1, x2, y2 }: Curve, shape: (progress: number) => number) {
  const steps = 24;
  const points = Array.from({ length: steps + 1 }, (_, step) => {
    const u = step / steps;
    const at = (first: number, second: number) => 3 * (1 - u) ** 2 * u * first + 3 * (1 - u) * u ** 2 * second + u ** 3;
    return [Number(shape(at(y1, y2)).toFixed(4)), `${(at(x1, x2) * 100).toFixed(2)}%`] as [number, `${number}%`];
  });
  return linear(...points);
}

/** The fade lands a little before the movement, and the movement settles softly before its time is over. */
const fades = (progress: number) => Math.min(1, progress / 0.97);
const travels = (progress: number) => 1 - (1 - Math.min(1, progress / 0.9)) ** 2;

const SCRIM_FADE = shaped(motion.fadeEase, fades);
const ENTER = [shaped(motion.emphasizedDecelerate, fades), shaped(motion.emphasizedDecelerate, travels)];
const ENTER_PANEL = [SCRIM_FADE, shaped(motion.fadeEase, travels)];
const LEAVING_FADE = cubicBezier(0.4, 0, 0.6, 1);

type Transform = Exclude<ViewStyle['transform'], string | undefined>;

type Poses = Record<'before' | 'open' | 'after', Transform>;

const panelPoses = (travel: number): Poses => ({
  before: [{ translateX: travel }],
  open: [{ translateX: 0 }],
  after: [{ translateX: travel }],
});

/** A panel lies at the end of the line, which from right to left is the left edge. */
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

export function surfaceMotion(variant: OverlayVariant, phase: OverlayPhase): CSSStyle<ViewStyle> {
  const pose = variant === 'panel' && isRightToLeft() ? PANEL_AT_LEFT : POSES[variant];
  const moving = { transitionProperty: ['opacity', 'transform'] } satisfies CSSStyle<ViewStyle>;
  switch (phase) {
    case 'entering':
      return {
        ...moving,
        opacity: OPEN_REST,
        transform: pose.open,
        transitionDuration: overlayTimings(variant).in,
        transitionTimingFunction: variant === 'panel' ? ENTER_PANEL : ENTER,
      };
    case 'open':
      return { opacity: OPEN_REST, transform: pose.open };
    case 'leaving':
      return {
        ...moving,
        opacity: 0,
        transform: pose.after,
        transitionDuration: overlayTimings(variant).out,
        transitionTimingFunction: [LEAVING_FADE, motion.emphasizedAccelerate],
      };
    default:
      return { opacity: 0, transform: pose.before };
  }
}

export function scrimMotion(variant: OverlayVariant, phase: OverlayPhase): CSSStyle<ViewStyle> {
  const { in: enter, out } = overlayTimings(variant);
  const opacity = isOpenPhase(phase) && phase !== 'placing' ? OPEN_REST : 0;
  if (phase !== 'entering' && phase !== 'leaving') return { opacity };
  return {
    opacity,
    transitionProperty: 'opacity',
    transitionDuration: phase === 'entering' ? enter : out,
    transitionTimingFunction: phase === 'entering' ? SCRIM_FADE : LEAVING_FADE,
  };
}
