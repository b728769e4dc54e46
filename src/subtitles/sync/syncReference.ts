import type { SubtitleCue } from '../cues/subtitleCues';
import type { CueTimes } from '../search/mkvCues';
import { type SubtitleSyncResult, SYNC_P, type SyncInterval } from './syncTypes';

interface SyncInputs {
  ref: SyncInterval[];
  tgt: SyncInterval[];
  /** Whether only the start times were compared. */
  pulses: boolean;
}

const PULSE_MS = 2000;

/** The text track with the most cues, if it has enough. */
export function pickSyncReference(tracks: readonly { isBitmap: boolean; times?: CueTimes }[]): CueTimes | undefined {
  return tracks
    .flatMap(({ isBitmap, times }) => (!isBitmap && times && times.starts.length >= SYNC_P.MIN_CUES ? times : []))
    .sort((a, b) => b.starts.length - a.starts.length)[0];
}

function normalizeSyncCues(list: readonly SyncInterval[]): SyncInterval[] {
  return list
    .filter(({ s, e }) => Number.isFinite(s + e) && e > s && s >= 0)
    .map(({ s, e }) => ({ s, e: Math.min(e, s + SYNC_P.MAX_CUE_MS) }))
    .sort((a, b) => a.s - b.s || a.e - b.e)
    .filter(({ s, e }, index, all) => s !== all[index - 1]?.s || e !== all[index - 1]?.e);
}

/** If the reference has no durations, all cues of both lists get the same length. */
export function buildSyncInputs({ starts, durations }: CueTimes, cues: readonly SubtitleCue[]): SyncInputs {
  const pulses = durations?.length !== starts.length || !durations.every((duration) => duration > 0);
  const intervals = (list: SyncInterval[]) =>
    normalizeSyncCues(pulses ? list.map(({ s }) => ({ s, e: s + PULSE_MS })) : list);
  return {
    ref: intervals(starts.map((s, index) => ({ s, e: s + (durations?.[index] ?? 0) }))),
    tgt: intervals(cues.map(({ start, end }) => ({ s: Math.round(start * 1000), e: Math.round(end * 1000) }))),
    pulses,
  };
}

/** A cue moves as a whole, by the offset of the segment in which it starts. */
export function applySyncToCues(cues: readonly SubtitleCue[], { a, b, segments }: SubtitleSyncResult): SubtitleCue[] {
  return cues.map((cue) => {
    const offset = segments?.find(({ to }) => cue.start * 1000 < to)?.b ?? b ?? 0;
    const mapped = (seconds: number) => (a * seconds * 1000 + offset) / 1000;
    return { ...cue, start: mapped(cue.start), end: mapped(cue.end) };
  });
}

export const syncBreadcrumb = (applied: boolean, reason: string, ms = 0): string =>
  `sub_sync:${applied ? 'applied' : 'skipped'}:${reason.replace(/[^a-z\d-]+/gi, '+')}:${Math.max(0, Math.round(ms))}`;
