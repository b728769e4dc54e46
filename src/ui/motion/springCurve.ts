import type { SampledCurve } from '#/platform/views/MovingView';

interface Spring {
  damping: number;
  stiffness: number;
  mass: number;
}

const STEPS = 20;
/** The spring counts as at rest when this share of the distance is left. */
const IDLE_PULL = 0.004;

/** Precomputes a damped spring from 0 to 1, so that no code runs during the animation. */
export function springCurve({ damping, stiffness, mass }: Spring): SampledCurve {
  const decay = damping / (2 * mass);
  const swing = Math.sqrt(stiffness / mass - decay * decay);
  const seconds = -Math.log(IDLE_PULL) / decay;
  const points = Array.from({ length: STEPS + 1 }, (_, step) => {
    const t = (step / STEPS) * seconds;
    const left = Math.exp(-decay * t) * (Math.cos(swing * t) + (decay / swing) * Math.sin(swing * t));
    return step === STEPS ? 1 : Math.round((1 - left) * 1e4) / 1e4;
  });
  return { duration: Math.round(seconds * 1000), points };
}
