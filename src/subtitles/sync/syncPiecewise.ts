import type { Work } from '../slicedWork';
import type { SyncLists } from './syncGlobal';
import { maxOverlap, refineAt, searchOffset, topPeaks, unionOf, windowOverlap } from './syncOverlap';
import { SYNC_P, type SyncInterval, type SyncSegment } from './syncTypes';

/** Consecutive intervals with the same offset. */
interface Run {
  b: number;
  intervals: SyncInterval[];
  covered: number;
}

interface PiecewiseAlignment {
  segments: SyncSegment[];
  score: number;
  /** Whether every segment is long enough, and a separate search for it finds the same offset. */
  isStrong: boolean;
}

const INTERVALS_PER_TURN = 64;
const WINDOW_MIN_CUES = 20;

/** Offsets worth trying: the best few for the whole subtitle, and the best one for each third and quarter of it. */
function* candidateOffsets({ ref, tgt, intervals }: SyncLists, a: number): Work<number[]> {
  const whole = yield* searchOffset(ref, tgt, a);
  const offsets = new Set<number>();
  for (const peak of topPeaks(whole.curve)) offsets.add((yield* refineAt(ref, tgt, a, peak)).b);
  offsets.add(whole.b);
  const first = intervals[0]!.s;
  const span = intervals.at(-1)!.s - first;
  for (const count of [3, 4]) {
    const bound = (part: number) => first + (span * part) / count;
    for (let part = 0; part < count; part += 1) {
      const inside = intervals.filter(({ s }) => s >= bound(part) && s < bound(part + 1));
      if (inside.length >= WINDOW_MIN_CUES) offsets.add((yield* searchOffset(ref, unionOf(inside), a)).b);
    }
  }
  return [...offsets];
}

/**
 * Assigns an offset to each interval, so that the subtitle overlaps the video's track as much as possible. Each change
 * of offset has a penalty, and their number is limited. This is dynamic programming, where a state is an offset with
 * the number of changes so far. On a tie, the offset stays.
 */
function* bestRuns({ ref, tgt, intervals }: SyncLists, a: number, offsets: readonly number[]): Work<Run[]> {
  const levels = SYNC_P.SPLIT_MAX + 1;
  const states = offsets.length * levels;
  const penalty = SYNC_P.SPLIT_PENALTY_FRAC * a * tgt.total;
  const covered = ({ s, e }: SyncInterval, b: number) => windowOverlap(ref, a * s + b, a * e + b);
  const cameFrom = new Uint8Array(intervals.length * states);
  let values = new Float64Array(states).map((_, state) => (state % levels === 0 ? 0 : Number.NEGATIVE_INFINITY));

  for (const [index, interval] of intervals.entries()) {
    if (index % INTERVALS_PER_TURN === 0) yield;
    const gains = offsets.map((b) => covered(interval, b));
    const before = values;
    values = before.map((stayed, state) => {
      const [offset, changes] = [Math.floor(state / levels), state % levels];
      let [value, from] = [stayed, state];
      for (let other = 0; index > 0 && changes > 0 && other < offsets.length; other += 1) {
        const source = other * levels + changes - 1;
        if (other !== offset && before[source]! - penalty > value) [value, from] = [before[source]! - penalty, source];
      }
      cameFrom[index * states + state] = from;
      return value + gains[offset]!;
    });
  }

  const path: number[] = [];
  for (let index = intervals.length - 1, state = values.indexOf(Math.max(...values)); index >= 0; index -= 1) {
    path.push(offsets[Math.floor(state / levels)]!);
    state = cameFrom[index * states + state]!;
  }
  const runs: Run[] = [];
  for (const interval of intervals) {
    const b = path.pop()!;
    if (runs.at(-1)?.b !== b) runs.push({ b, intervals: [], covered: 0 });
    runs.at(-1)!.intervals.push(interval);
    runs.at(-1)!.covered += covered(interval, b);
  }
  return runs;
}

function* isStrongRun({ ref, intervals: all }: SyncLists, a: number, { b, intervals, covered }: Run): Work<boolean> {
  const length = intervals.reduce((sum, { s, e }) => sum + a * (e - s), 0);
  if (intervals.length < Math.max(SYNC_P.SEG_MIN_CUES, SYNC_P.SEG_MIN_FRAC * all.length)) return false;
  if (covered / length < SYNC_P.SEG_MIN_SCORE) return false;
  const own = yield* searchOffset(ref, unionOf(intervals), a);
  return (
    Math.abs(own.b - b) <= SYNC_P.HALF_AGREE_MS && own.lift >= SYNC_P.MIN_LIFT && own.margin >= SYNC_P.SEG_MIN_MARGIN
  );
}

/** Finds several offsets at one scale, for a subtitle made for another cut. Null if a single offset is best. */
export function* alignPiecewise(lists: SyncLists, a: number): Work<PiecewiseAlignment | null> {
  const runs = yield* bestRuns(lists, a, yield* candidateOffsets(lists, a));
  if (runs.length === 1) return null;
  let isStrong = true;
  for (const run of runs) isStrong &&= yield* isStrongRun(lists, a, run);
  const cuts = runs.slice(1).map((run, before) => (runs[before]!.intervals.at(-1)!.s + run.intervals[0]!.s) / 2);
  return {
    segments: runs.map(({ b }, index) => ({
      from: cuts[index - 1] ?? Number.NEGATIVE_INFINITY,
      to: cuts[index] ?? Number.POSITIVE_INFINITY,
      b,
    })),
    score: runs.reduce((sum, run) => sum + run.covered, 0) / maxOverlap(lists.ref, lists.tgt, a),
    isStrong,
  };
}
