import { clamp } from '#/core/values/numbers';
import type { ProgressTick } from '#/playback/engineTypes';
import type { EngineName } from '#/playback/session/playerSession';

const START_LATENCY_DEFAULT_MS = { exo: 120, mpv: 200 };
export const START_LATENCY_MAX_MS = 600;
/** Used until a start after a seek has been measured. Same as for a start after a pause. */
const START_LATENCY_AFTER_SEEK_DEFAULT_MS = START_LATENCY_DEFAULT_MS;
const START_LATENCY_AFTER_SEEK_MAX_MS = 2500;
export const SEEK_LATENCY_DEFAULT_MS = 300;
export const SEEK_LATENCY_MAX_MS = 1500;
const LATENCY_SAMPLE_MIN_MS = 0;
const LATENCY_SAMPLE_MAX_MS = 2000;
const MEASURE_RAN_TOLERANCE_MS = 250;
const MEASURE_STEADY_TOLERANCE_SEC = 0.15;
const PAUSED_JUMP_SEC = 0.25;
const PAUSE_SETTLE_MAX_SEC = 0.75;
const WINDOW = 5;

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = (sorted.length - 1) / 2;
  return ((sorted[Math.floor(middle)] ?? 0) + (sorted[Math.ceil(middle)] ?? 0)) / 2;
}

type LatencyEstimator = ReturnType<typeof createLatencyEstimator>;

/** Estimates a latency as the median of the last samples. */
export function createLatencyEstimator(defaultMs: number, capMs: number, refuseAboveCap = false) {
  const largest = refuseAboveCap ? capMs : Math.max(LATENCY_SAMPLE_MAX_MS, capMs);
  let samples: number[] = [];
  return {
    estimate: () => clamp(samples.length > 0 ? median(samples) : defaultMs, 0, capMs),
    /** Returns whether the sample was plausible. */
    add(ms: number): boolean {
      if (!(ms >= LATENCY_SAMPLE_MIN_MS && ms <= largest)) return false;
      samples = [...samples, Math.min(ms, capMs)].slice(-WINDOW);
      return true;
    },
  };
}

interface StartLatencyPair {
  fromPause: LatencyEstimator;
  afterSeek: LatencyEstimator;
}

export const createStartLatencyPair = (engine: EngineName): StartLatencyPair => ({
  fromPause: createLatencyEstimator(START_LATENCY_DEFAULT_MS[engine], START_LATENCY_MAX_MS, true),
  afterSeek: createLatencyEstimator(START_LATENCY_AFTER_SEEK_DEFAULT_MS[engine], START_LATENCY_AFTER_SEEK_MAX_MS, true),
});

export type StartKind = 'after_seek' | 'from_pause';

export const startKind = (info: { seekedSincePlay: boolean; releaseSeeks: boolean }): StartKind =>
  info.seekedSincePlay || info.releaseSeeks ? 'after_seek' : 'from_pause';

export const startLatencyFor = (pair: StartLatencyPair, kind: StartKind): LatencyEstimator =>
  kind === 'after_seek' ? pair.afterSeek : pair.fromPause;

/** Returns how long playback took to start after a command. Null until two progress reports show steady playback. */
export function steadyLatencyMs(measure: {
  commandAt: number;
  fromPosition: number;
  prev: ProgressTick | null;
  tick: ProgressTick;
  rate?: number;
}): { latency: number | null; prev: ProgressTick | null } {
  const { commandAt, fromPosition, prev, tick } = measure;
  if (prev && tick.at <= prev.at) return { latency: null, prev };
  const rate = measure.rate && measure.rate > 0 ? measure.rate : 1;
  const playedMs = ((tick.position - fromPosition) / rate) * 1000;
  const latency = tick.at - commandAt - playedMs;
  if (playedMs <= 0 || latency < -MEASURE_RAN_TOLERANCE_MS) return { latency: null, prev: null };
  const isSteady =
    prev &&
    Math.abs(tick.position - prev.position - ((tick.at - prev.at) / 1000) * rate) <= MEASURE_STEADY_TOLERANCE_SEC;
  return isSteady ? { latency: Math.round(latency), prev: null } : { latency: null, prev: { ...tick } };
}

/**
 * Tracks whether the user has seeked since the film last played, since the next start may then take longer. A small
 * advance right after a pause doesn't count as a seek.
 */
export function createSeekSincePlayTracker() {
  let seeked = false;
  let last: number | null = null;
  let settling = false;
  return {
    noteSeek(): void {
      [seeked, last, settling] = [true, null, false];
    },
    observe(position: number, playing: boolean): void {
      if (!Number.isFinite(position)) return;
      if (playing) {
        [seeked, last, settling] = [false, null, true];
        return;
      }
      if (last !== null && position !== last) {
        const change = position - last;
        const isCreep = settling && change > 0 && change <= PAUSE_SETTLE_MAX_SEC;
        if (!isCreep && Math.abs(change) > PAUSED_JUMP_SEC) seeked = true;
        settling = false;
      }
      last = position;
    },
    seekedSincePlay: () => seeked,
  };
}
