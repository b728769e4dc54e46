import { type Clock, systemClock, wait } from '#/core/clock';

/** A long computation, which yields where the app may run other code. */
export type Work<Result> = Generator<void, Result, void>;

interface WorkStats {
  /** Total duration, including the time between slices. */
  ms: number;
  busyMs: number;
  slices: number;
  maxSliceMs: number;
}

interface SliceOptions {
  sliceMs?: number;
  clock?: Clock;
  /** Checked before each slice. */
  isCancelled?: () => boolean;
}

/** Runs the work in slices of a few milliseconds, the first one at once. `result` is null only if cancelled. */
export async function runInSlices<Result>(
  work: Work<Result>,
  { sliceMs = 8, clock = systemClock, isCancelled }: SliceOptions = {},
): Promise<{ result: Result | null; stats: WorkStats }> {
  const startedAt = clock.now();
  const stats = { busyMs: 0, slices: 0, maxSliceMs: 0 };
  const ended = (result: Result | null) => ({ result, stats: { ...stats, ms: clock.now() - startedAt } });
  while (!isCancelled?.()) {
    const sliceAt = clock.now();
    let step = work.next();
    while (!step.done && clock.now() - sliceAt < sliceMs) step = work.next();
    const busy = clock.now() - sliceAt;
    stats.slices += 1;
    stats.busyMs += busy;
    stats.maxSliceMs = Math.max(stats.maxSliceMs, busy);
    if (step.done) return ended(step.value);
    await wait(clock, 0);
  }
  return ended(null);
}
