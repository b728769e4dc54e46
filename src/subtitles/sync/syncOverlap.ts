import type { Work } from '../slicedWork';
import { SYNC_P, type SyncInterval } from './syncTypes';

/** Sorted intervals that don't overlap: their starts, their ends and their total length. */
export interface IntervalUnion {
  s: Float64Array;
  e: Float64Array;
  total: number;
}

export interface OffsetSearchResult {
  a: number;
  b: number;
  score: number;
  /** How clearly `score` stands out from the median (`lift`) and from the next peak (`margin`). Both are 1 at most. */
  lift: number;
  margin: number;
  /** Scores of the coarse scan, by ascending offset. */
  curve: Float64Array;
}

const SCORES_PER_TURN = 8;
const MAX_PEAKS = 6;

export function unionOf(intervals: readonly SyncInterval[]): IntervalUnion {
  const starts: number[] = [];
  const ends: number[] = [];
  for (const { s, e } of intervals) {
    const last = ends.length - 1;
    if (last >= 0 && s <= ends[last]!) ends[last] = Math.max(ends[last]!, e);
    else {
      starts.push(s);
      ends.push(e);
    }
  }
  const total = starts.reduce((sum, start, index) => sum + (ends[index]! - start), 0);
  return { s: Float64Array.from(starts), e: Float64Array.from(ends), total };
}

export const maxOverlap = (ref: IntervalUnion, tgt: IntervalUnion, a: number): number =>
  Math.min(ref.total, a * tgt.total) || 1;

/** The overlap after mapping the subtitle, as a share of the shorter list's total time. */
export function scoreAt(ref: IntervalUnion, tgt: IntervalUnion, a: number, b: number): number {
  let covered = 0;
  for (let i = 0, j = 0; i < ref.s.length && j < tgt.s.length; ) {
    const refEnd = ref.e[i]!;
    const tgtEnd = a * tgt.e[j]! + b;
    covered += Math.max(0, Math.min(refEnd, tgtEnd) - Math.max(ref.s[i]!, a * tgt.s[j]! + b));
    if (refEnd < tgtEnd) i += 1;
    else j += 1;
  }
  return covered / maxOverlap(ref, tgt, a);
}

export function windowOverlap({ s, e }: IntervalUnion, from: number, to: number): number {
  let low = 0;
  for (let high = e.length; low < high; ) {
    const middle = (low + high) >> 1;
    if (e[middle]! > from) high = middle;
    else low = middle + 1;
  }
  let covered = 0;
  for (let i = low; i < s.length && s[i]! < to; i += 1) covered += Math.min(to, e[i]!) - Math.max(from, s[i]!);
  return covered;
}

/**
 * Scores the offsets from `centre - range` to `centre + range`, `step` apart. Returns all scores as `curve`, and the
 * offset with the highest score as `b`. Of several such offsets, `b` is the smallest.
 */
export function* scanOffsets(
  ref: IntervalUnion,
  tgt: IntervalUnion,
  a: number,
  { centre = 0, range, step }: { centre?: number; range: number; step: number },
): Work<{ b: number; score: number; curve: Float64Array }> {
  const steps = Math.floor(range / step);
  const curve = new Float64Array(2 * steps + 1);
  let best = 0;
  for (let index = 0; index < curve.length; index += 1) {
    if (index % SCORES_PER_TURN === 0) yield;
    curve[index] = scoreAt(ref, tgt, a, centre + (index - steps) * step);
    if (curve[index]! > curve[best]!) best = index;
  }
  return { b: centre + (best - steps) * step, score: curve[best]!, curve };
}

export function* refineAt(ref: IntervalUnion, tgt: IntervalUnion, a: number, coarse: number) {
  const { COARSE_MS, MID_MS, FINE_MS } = SYNC_P;
  let best = { b: coarse, score: scoreAt(ref, tgt, a, coarse) };
  for (const grid of [
    { range: COARSE_MS, step: MID_MS },
    { range: MID_MS, step: FINE_MS },
  ]) {
    const { b, score } = yield* scanOffsets(ref, tgt, a, { centre: best.b, ...grid });
    if (score > best.score) best = { b, score };
  }
  return best;
}

const coarseOffset = (curve: Float64Array, index: number) => (index - (curve.length - 1) / 2) * SYNC_P.COARSE_MS;

export function* searchOffset(
  ref: IntervalUnion,
  tgt: IntervalUnion,
  a: number,
  centre = 0,
  range: number = SYNC_P.RANGE_MS,
): Work<OffsetSearchResult> {
  const { b: coarse, curve } = yield* scanOffsets(ref, tgt, a, { centre, range, step: SYNC_P.COARSE_MS });
  const { b, score } = yield* refineAt(ref, tgt, a, coarse);
  const rivals = curve.filter((_, index) => Math.abs(centre + coarseOffset(curve, index) - b) >= SYNC_P.PEAK_EXCL_MS);
  const median = curve.toSorted()[curve.length >> 1]!;
  const lift = (score - median) / Math.max(1e-9, 1 - median);
  const margin = (score - Math.max(0, ...rivals)) / Math.max(1e-9, score - median);
  return { a, b, score, lift, margin, curve };
}

/** Offsets of the highest peaks of `curve`, at least `PEAK_EXCL_MS` apart. The middle of `curve` must be offset 0. */
export function topPeaks(curve: Float64Array): number[] {
  const isPeak = (index: number) =>
    index > 0 && index < curve.length - 1 && curve[index]! >= curve[index - 1]! && curve[index]! > curve[index + 1]!;
  const kept: number[] = [];
  for (const index of [...curve.keys()].filter(isPeak).sort((x, y) => curve[y]! - curve[x]!)) {
    const offset = coarseOffset(curve, index);
    if (kept.every((other) => Math.abs(other - offset) >= SYNC_P.PEAK_EXCL_MS)) kept.push(offset);
    if (kept.length === MAX_PEAKS) break;
  }
  return kept;
}
