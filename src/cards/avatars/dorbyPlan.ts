import { type DorbyColor, type DorbyIcon, type DorbyKey, resolveDorby } from './dorbyAvatars';
import type { Fill } from './drawings/paint';

interface PlanStop {
  offset: number;
  color: string;
  opacity: number;
}

export type GradientPaint =
  | { kind: 'linear'; index: number; x1: number; y1: number; x2: number; y2: number; stops: readonly PlanStop[] }
  | { kind: 'radial'; index: number; cx: number; cy: number; r: number; stops: readonly PlanStop[] };

type Paint = { kind: 'solid'; color: string } | GradientPaint;

interface PlanLayer {
  /** The path's index in the icon, which doesn't change when the background is omitted. */
  index: number;
  d: string;
  paint: Paint;
  opacity: number;
}

interface DorbyPlan {
  /** The key of the avatar that is drawn: the default avatar if the requested key is unknown. */
  key: DorbyKey;
  layers: readonly PlanLayer[];
}

const colorOf = (text: string) => ({
  color: text.slice(0, 7),
  opacity: text.length > 7 ? Number.parseInt(text.slice(7), 16) / 255 : 1,
});

function paintOf(fill: Exclude<Fill, string>, index: number): GradientPaint {
  const stops = fill.stops.map(([offset, text]) => ({ offset, ...colorOf(text) }));
  return fill.t === 'l'
    ? { kind: 'linear', index, x1: fill.x1, y1: fill.y1, x2: fill.x2, y2: fill.y2, stops }
    : { kind: 'radial', index, cx: fill.cx, cy: fill.cy, r: fill.r, stops };
}

export function planLayers(icon: DorbyIcon, iconColor: DorbyColor, bare: boolean): PlanLayer[] {
  const layers = icon.paths.map((d, index): PlanLayer => {
    const fill = iconColor.fills[index]!;
    const share = iconColor.op[index] ?? 1;
    if (typeof fill !== 'string') return { index, d, paint: paintOf(fill, index), opacity: rounded(share) };
    const { color, opacity } = colorOf(fill);
    return { index, d, paint: { kind: 'solid', color }, opacity: rounded(share * opacity) };
  });
  return bare ? layers.slice(icon.bg) : layers;
}

const rounded = (opacity: number): number => (opacity < 1 ? Math.round(opacity * 1000) / 1000 : 1);

const plans = new Map<string, DorbyPlan>();

/** The layers to draw for an avatar. Cached by key, so that rendering it again is cheap. */
export function dorbyPlan(key: string | null | undefined, bare = false): DorbyPlan {
  const cacheKey = `${key ?? ''}|${bare ? 1 : 0}`;
  const cached = plans.get(cacheKey);
  if (cached) return cached;
  const drawn = resolveDorby(key);
  const plan = { key: drawn.key, layers: planLayers(drawn.icon, drawn.color, bare) };
  plans.set(cacheKey, plan);
  return plan;
}

export const gradientId = (prefix: string, index: number): string => `${prefix}g${index}`;
