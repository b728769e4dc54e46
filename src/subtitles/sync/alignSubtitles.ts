import type { Work } from '../slicedWork';
import { alignGlobal, type SyncLists } from './syncGlobal';
import { scoreAt, unionOf } from './syncOverlap';
import { alignPiecewise } from './syncPiecewise';
import { type SubtitleSyncResult, SYNC_P, type SyncInterval } from './syncTypes';

function* align(lists: SyncLists, mayFit: boolean): Work<SubtitleSyncResult> {
  const { best, failed, fitted } = yield* alignGlobal(lists, mayFit);
  const isInStep = best.a === 1 && Math.abs(best.b) < SYNC_P.NOOP_MS;
  const reason = failed.join(',') || (isInStep ? 'already-in-sync' : 'ok');
  const whole: SubtitleSyncResult = { apply: reason === 'ok', a: best.a, b: best.b, segments: null, reason };
  // Doesn't try several offsets if the subtitle is in sync, or if the cue counts differ too much for the same dialogue.
  if (reason === 'already-in-sync' || failed.includes('count-ratio')) return whole;

  const a = fitted && fitted.score > best.score ? fitted.a : best.a;
  const pieces = yield* alignPiecewise(lists, a);
  if (!pieces) return whole;
  const needed = whole.apply ? scoreAt(lists.ref, lists.tgt, a, best.b) + SYNC_P.A3_GAIN : SYNC_P.MIN_SCORE;
  if (pieces.score < needed) return whole;
  if (pieces.isStrong) return { apply: true, a, b: null, segments: pieces.segments, reason: 'ok-piecewise' };
  return whole.apply ? { ...whole, apply: false, reason: 'unconfirmed-structure' } : whole;
}

/**
 * Finds how a subtitle's times map to those of a track in the video, by how much their intervals overlap. In doubt
 * the subtitle isn't changed, since a wrong correction is worse than none. Both lists are sorted and contain no empty
 * intervals.
 */
export function* alignSubtitles(ref: readonly SyncInterval[], tgt: readonly SyncInterval[]): Work<SubtitleSyncResult> {
  const fewer = Math.min(ref.length, tgt.length);
  if (fewer < SYNC_P.MIN_CUES) return { apply: false, a: 1, b: 0, segments: null, reason: 'too-few-cues' };
  const countRatio = fewer / Math.max(ref.length, tgt.length);
  const lists = { ref: unionOf(ref), tgt: unionOf(tgt), intervals: tgt, countRatio };
  const first = yield* align(lists, true);
  if (!first.segments || SYNC_P.RATIOS.some((ratio) => Math.abs(ratio - first.a) <= 1e-9)) return first;
  // With several offsets and a freely chosen time scale, almost any subtitle seems to match. So this tries again with
  // only the scales in `RATIOS`.
  const second = yield* align(lists, false);
  return second.apply ? second : { ...second, reason: 'offlist-split-unconfirmed' };
}
