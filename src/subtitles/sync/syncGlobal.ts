import type { Work } from '../slicedWork';
import { type IntervalUnion, type OffsetSearchResult, scanOffsets, searchOffset, unionOf } from './syncOverlap';
import { SYNC_P, type SyncInterval } from './syncTypes';

/**
 * The intervals of the video's track (`ref`) and of the subtitle (`tgt`), with overlapping ones merged. `intervals` are
 * the subtitle's before merging. None of the lists is empty.
 */
export interface SyncLists {
  ref: IntervalUnion;
  tgt: IntervalUnion;
  intervals: readonly SyncInterval[];
  /** Number of cues in the shorter list, divided by that in the longer one. */
  countRatio: number;
}

interface GlobalAlignment {
  best: OffsetSearchResult;
  /** The failed checks. Empty if the alignment can be trusted. */
  failed: string[];
  /** The result at the scale that `fitDrift` found, if it was tried but not used. */
  fitted?: OffsetSearchResult;
}

/**
 * `fitDrift` stops when a step changes the scale by less than `FLAT_SLOPE`. Its result is only accepted if the score
 * rises by `MIN_FIT_GAIN`, and if the scale differs by at least `MIN_SCALE_CHANGE` from the previous one and by at most
 * `MAX_DRIFT` from 1.
 */
const FLAT_SLOPE = 0.00005;
const MIN_SCALE_CHANGE = 0.0005;
const MAX_DRIFT = 0.08;
const MIN_FIT_GAIN = 0.02;

function* bestKnownScale({ ref, tgt }: SyncLists): Work<OffsetSearchResult> {
  let other = { a: 1, score: -1 };
  for (const a of SYNC_P.RATIOS.slice(1)) {
    const { score } = yield* scanOffsets(ref, tgt, a, { range: SYNC_P.RANGE_MS, step: SYNC_P.RATIO_SCAN_MS });
    if (score > other.score) other = { a, score };
  }
  const plain = yield* searchOffset(ref, tgt, 1);
  const scaled = yield* searchOffset(ref, tgt, other.a);
  return scaled.score > plain.score && scaled.score >= SYNC_P.RATIO_GAIN * plain.score ? scaled : plain;
}

/**
 * Returns the failed checks. A correct offset scores clearly better than all others, and a search with only one half of
 * the subtitle finds it too.
 */
function* gate({ ref, intervals, countRatio }: SyncLists, found: OffsetSearchResult): Work<string[]> {
  const middle = (intervals[0]!.s + intervals.at(-1)!.s) / 2;
  let halvesAgree = true;
  for (const half of [intervals.filter(({ s }) => s < middle), intervals.filter(({ s }) => s >= middle)]) {
    halvesAgree &&=
      half.length > 0 &&
      Math.abs((yield* searchOffset(ref, unionOf(half), found.a)).b - found.b) <= SYNC_P.HALF_AGREE_MS;
  }
  const failures = {
    'count-ratio': countRatio < SYNC_P.MIN_COUNT_RATIO,
    'low-score': found.score < SYNC_P.MIN_SCORE,
    'low-lift': found.lift < SYNC_P.MIN_LIFT,
    'ambiguous-peak': found.margin < SYNC_P.MIN_MARGIN,
    'halves-disagree': !halvesAgree,
  };
  return Object.entries(failures).flatMap(([token, hasFailed]) => (hasFailed ? token : []));
}

function leastSquares(points: readonly { x: number; y: number }[]) {
  const sum = (term: (point: { x: number; y: number }) => number) => points.reduce((all, one) => all + term(one), 0);
  const [meanX, meanY] = [sum(({ x }) => x) / points.length, sum(({ y }) => y) / points.length];
  const spread = sum(({ x }) => (x - meanX) ** 2);
  const slope = spread === 0 ? 0 : sum(({ x, y }) => (x - meanX) * (y - meanY)) / spread;
  return { slope, intercept: meanY - slope * meanX };
}

/** For unusual frame rates: finds an offset for each part of the subtitle, and fits a line through these offsets. */
function* fitDrift({ ref, intervals }: SyncLists, { a, b }: OffsetSearchResult): Work<{ a: number; b: number }> {
  const span = intervals.at(-1)!.e - intervals[0]!.s;
  const wanted = Math.max(SYNC_P.FIT_MIN_PARTS, Math.round(span / SYNC_P.FIT_PART_MS));
  // Limited by the number of cues, since a single wrong time can make `wanted` huge.
  const count = Math.min(wanted, intervals.length);
  const bound = (part: number) => Math.floor((intervals.length * part) / count);
  const parts = Array.from({ length: count }, (_, part) => intervals.slice(bound(part), bound(part + 1)))
    .filter((part) => part.length >= SYNC_P.FIT_PART_MIN_CUES)
    .map((part) => ({ union: unionOf(part), middle: (part[0]!.s + part.at(-1)!.e) / 2 }));
  const line = { a, b };
  for (let round = 0; round < SYNC_P.FIT_ITERS; round += 1) {
    const around = round === 0 ? [] : [Math.round(line.b), SYNC_P.FIT_LOCAL_MS];
    const points = [];
    for (const { union, middle } of parts) {
      const found = yield* searchOffset(ref, union, line.a, ...around);
      if (found.lift >= SYNC_P.FIT_PART_MIN_LIFT) points.push({ x: middle, y: found.b });
    }
    if (points.length < SYNC_P.FIT_MIN_PARTS) break;
    const { slope, intercept } = leastSquares(points);
    line.a += slope;
    line.b = intercept;
    if (Math.abs(slope) < FLAT_SLOPE) break;
  }
  return line;
}

/** The best single scale and offset for the whole subtitle. */
export function* alignGlobal(lists: SyncLists, mayFit: boolean): Work<GlobalAlignment> {
  const best = yield* bestKnownScale(lists);
  const failed = yield* gate(lists, best);
  if (failed.length === 0 || !mayFit || failed.includes('count-ratio')) return { best, failed };
  const { a, b } = yield* fitDrift(lists, best);
  if (Math.abs(a - best.a) < MIN_SCALE_CHANGE || Math.abs(a - 1) > MAX_DRIFT) return { best, failed };
  const fitted = yield* searchOffset(lists.ref, lists.tgt, a, Math.round(b));
  const isBetter = fitted.score >= best.score + MIN_FIT_GAIN && (yield* gate(lists, fitted)).length === 0;
  return isBetter ? { best: fitted, failed: [] } : { best, failed, fitted };
}
