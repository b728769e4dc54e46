import { isLiveTvType } from '#/addons/titles/titleTypes';
import type { VideoEvents, VideoTextTrack } from '#/platform/video/videoView';
import { playerSubtitleTrack } from '../choice/playerTracks';
import type { CueTimes, MkvCueIndex } from '../search/mkvCues';
import { pickSyncReference } from '../sync/syncReference';
import type { PlayerSubtitleTrack, TrackInput } from '../trackTypes';
import { createKeyedTask, onAbort } from './keyedTask';
import { streamKeyOf } from './onlineSearch';
import type { TrackServices } from './trackServices';

/** Cue times to align a subtitle with. "pending" while they may still arrive. */
export type SyncReference = CueTimes | 'pending' | 'none';

/** How long the "exo" engine may take to report cue times after its list of tracks. */
const CUE_TIMES_WAIT_MS = 1500;

const nothingKnown = () => ({
  reported: [] as readonly VideoTextTrack[],
  tracks: [] as readonly PlayerSubtitleTrack[],
  /** Reported by the view, keyed by track index. */
  viewTimes: new Map<number, CueTimes>(),
  index: null as MkvCueIndex | null,
  isSettled: false,
});

/**
 * The video's embedded subtitle tracks and their cue times. The "exo" engine reports those times. For "mpv", they are
 * read from the file's index.
 */
export function createEmbeddedTracks({ clock, probe }: TrackServices, onChange: () => void) {
  const reading = createKeyedTask();
  const waiting = createKeyedTask();
  let learned = nothingKnown();

  function settle(): void {
    learned.isSettled = true;
    onChange();
  }

  async function readIndex({ stream, type }: TrackInput, signal: AbortSignal) {
    const index = isLiveTvType(type) ? null : await probe(stream.url, stream.headers ?? {}).mkvCues();
    if (signal.aborted) return;
    learned.index = index;
    settle();
  }

  return {
    tracks: () => learned.tracks,
    reference(): SyncReference {
      const offered = learned.reported.map(({ index, srcId, isBitmap }) => ({
        isBitmap,
        times: learned.index?.times.get(srcId ?? -1) ?? learned.viewTimes.get(index),
      }));
      return pickSyncReference(offered) ?? (learned.isSettled ? 'none' : 'pending');
    },
    forget(): void {
      learned = nothingKnown();
    },
    follow(input: TrackInput): void {
      const isMpv = input.engine === 'mpv';
      reading.run([streamKeyOf(input), isMpv], (signal) => isMpv && readIndex(input, signal));
      const waits = !isMpv && !learned.isSettled && learned.reported.length > 0;
      waiting.run([waits], (signal) => waits && onAbort(signal, clock.after(CUE_TIMES_WAIT_MS, settle)));
    },
    stop(): void {
      reading.stop();
      waiting.stop();
    },
    /** Ignores the index's cue counts if they arrive after the tracks, since they could change the automatic choice. */
    takeTracks(reported: readonly VideoTextTrack[]): void {
      const isCounted = learned.tracks.length === 0 || learned.tracks.some(({ cues }) => cues !== null);
      const counts = (isCounted && learned.index?.counts) || null;
      learned.reported = reported;
      learned.tracks = reported.map((track) => playerSubtitleTrack(track, counts));
      onChange();
    },
    takeCueTimes({ tracks }: VideoEvents['onSubtitleCueTimes']): void {
      for (const { index, starts, durations } of tracks) learned.viewTimes.set(index, { starts, durations });
      settle();
    },
  };
}
