import { setBounded } from '#/core/caching';
import type { SubtitleCue } from '../cues/subtitleCues';
import type { CueTimes } from '../search/mkvCues';
import { runInSlices } from '../slicedWork';
import { alignSubtitles } from '../sync/alignSubtitles';
import { applySyncToCues, buildSyncInputs, syncBreadcrumb } from '../sync/syncReference';
import type { SubtitleSyncResult } from '../sync/syncTypes';
import type { SyncReference } from './embeddedTracks';
import { createKeyedTask } from './keyedTask';
import type { TrackServices } from './trackServices';

interface SyncRequest {
  /** Identifies the title and the subtitle. */
  subtitleKey: string;
  cues: readonly SubtitleCue[] | undefined;
  reference: SyncReference;
  isOn: boolean;
  /** The user's current correction, in seconds. */
  offset: number;
  /** Whether the user set `offset` for the unaligned subtitle, which then isn't aligned. Undefined if unknown. */
  isTimedByHand: boolean | undefined;
  engine: string;
}

const REMEMBERED_ALIGNMENTS = 64;
const UNDONE = 'sub_sync:undone';

const referenceKey = (reference: SyncReference) =>
  typeof reference === 'string' ? reference : `${reference.starts.length}@${reference.starts[0]}`;

/** Whether `offset` corrects about the same error as the alignment. Using both would correct it twice. */
function standsInFor(aligned: readonly SubtitleCue[], cues: readonly SubtitleCue[], offset: number): boolean {
  const left = cues.reduce((sum, { start }, index) => sum + Math.abs(aligned[index]!.start - start - offset), 0);
  return left < Math.abs(offset) * cues.length;
}

/** Aligns the online subtitle with an embedded subtitle track. The user's corrections are added to the alignment. */
export function createAutomaticSync({ clock, syncMemory, breadcrumb, log }: TrackServices, onChange: () => void) {
  const task = createKeyedTask();
  const dropped = new Set<string>();
  let applied: { key: string; cues: readonly SubtitleCue[] } | null = null;
  let notice = { id: 0, key: '' };

  function note(subtitleKey: string, isApplied: boolean, reason: string, ms?: number): string {
    const crumb = syncBreadcrumb(isApplied, reason, ms);
    if (!dropped.has(`${subtitleKey}|${reason}`)) breadcrumb(crumb);
    dropped.add(`${subtitleKey}|${reason}`);
    return crumb;
  }

  function apply(request: SyncRequest, key: string, cues: readonly SubtitleCue[], result: SubtitleSyncResult): void {
    const aligned = applySyncToCues(cues, result);
    if (request.isTimedByHand === undefined && standsInFor(aligned, cues, request.offset)) return;
    applied = { key, cues: aligned };
    if (key !== notice.key) notice = { id: notice.id + 1, key };
  }

  async function align(
    request: SyncRequest,
    key: string,
    cues: readonly SubtitleCue[],
    times: CueTimes,
    signal: AbortSignal,
  ) {
    const { ref, tgt, pulses } = buildSyncInputs(times, cues);
    const { result, stats } = await runInSlices(alignSubtitles(ref, tgt), { clock, isCancelled: () => signal.aborted });
    if (!result || signal.aborted) return;
    setBounded(syncMemory, key, { result, undone: false }, REMEMBERED_ALIGNMENTS);
    const crumb = note(request.subtitleKey, result.apply, result.reason, stats.busyMs);
    log(
      `${crumb} engine=${request.engine} ref=${ref.length} tgt=${tgt.length} pulses=${pulses} a=${result.a.toFixed(6)} ` +
        `b=${result.b ?? 'seg'} segs=${result.segments?.length ?? 0} wall=${Math.round(stats.ms)} ` +
        `busy=${Math.round(stats.busyMs)} slices=${stats.slices} maxSlice=${Math.round(stats.maxSliceMs)}`,
    );
    if (!result.apply) return;
    apply(request, key, cues, result);
    onChange();
  }

  function start(request: SyncRequest, signal: AbortSignal): unknown {
    const { subtitleKey, cues, reference } = request;
    const skip = (reason: string) => note(subtitleKey, false, reason);
    applied = null;
    if (!cues?.length) return;
    if (!request.isOn) return skip('setting-off');
    if (reference === 'pending') return;
    if (reference === 'none') return skip('no-reference');
    if (request.isTimedByHand) return skip('manual-offset');
    const key = `${subtitleKey}|${referenceKey(reference)}`;
    const remembered = syncMemory.get(key);
    if (remembered)
      return remembered.result.apply && !remembered.undone && apply(request, key, cues, remembered.result);
    return align(request, key, cues, reference, signal).catch(() => skip('error'));
  }

  return {
    cues: () => applied?.cues,
    noticeId: () => notice.id,
    stop: task.stop,
    follow(request: SyncRequest): void {
      const { subtitleKey, cues, reference, isOn, isTimedByHand } = request;
      task.run([subtitleKey, cues, referenceKey(reference), isOn, isTimedByHand], (signal) => start(request, signal));
    },
    undo(): void {
      if (!applied) return;
      const remembered = syncMemory.get(applied.key);
      if (remembered) remembered.undone = true;
      applied = null;
      breadcrumb(UNDONE);
      log(UNDONE);
    },
  };
}
