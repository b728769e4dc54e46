import { sha256Hex } from '#/core/values/sha256';
import type { SubtitleCue } from '../cues/subtitleCues';
import type { SubtitleFile } from '../files/subtitleDownload';
import { retryWithBackoff } from '../retryWithBackoff';
import { type SubtitleCorrection, subtitleTimingFileKey } from '../timing/subtitleTimingMemory';
import { type SubtitleTimingReport, timingContextLine } from '../timing/subtitleTimingReport';
import type { OnlineSubtitle } from '../trackTypes';
import { createKeyedTask, onAbort } from './keyedTask';
import type { TrackServices } from './trackServices';

interface Owner {
  searchInfo(entry: OnlineSubtitle): Pick<SubtitleTimingReport, 'hash' | 'files' | 'rank'>;
  /** A refused file is requested again later or shows a notice, unless another subtitle is selected. */
  onFailed(entry: OnlineSubtitle, isRefused: boolean): void;
  /** `rememberedOffset` is the user's last correction of this subtitle for this video, in seconds. */
  onLoaded(rememberedOffset: number): void;
}

/** Whether the host refuses the file: some send a subtitle that gives the reason and stays for hours. */
const isNotice = (cues: readonly SubtitleCue[]) => cues.every(({ start, end }) => end - start >= 3600);

/** Loads the selected online subtitle. Remembers and reports corrections of its timing. */
export function createActiveFile({ clock, load, timingMemory, reportTiming }: TrackServices, owner: Owner) {
  const task = createKeyedTask();
  let active: {
    file: SubtitleFile;
    videoKey: string;
    report: SubtitleTimingReport;
    correction: SubtitleCorrection;
    /** The file's text and its URL, since some hosts add other adverts to each download. */
    correctionKeys: readonly string[];
  } | null = null;

  async function start(entry: OnlineSubtitle, streamUrl: string, signal: AbortSignal) {
    let refusals = 0;
    async function ask() {
      const loaded = await load(entry, signal);
      if (loaded !== 'refused') return loaded;
      refusals += 1;
      // The first refusal may be due to a limit that ends within seconds.
      if (refusals > 1 && !signal.aborted) owner.onFailed(entry, true);
      return null;
    }
    const file = (await ask()) ?? (await retryWithBackoff(ask, clock, signal));
    if (!file || signal.aborted) return;
    if (file === 'unusable') return owner.onFailed(entry, false);
    const videoKey = subtitleTimingFileKey(streamUrl);
    const report = { ...owner.searchInfo(entry), wasSynced: false, correctedMs: 0 };
    const correctionKeys = [file.textKey, sha256Hex(entry.downloadUrl)];
    const correction = timingMemory.correction(videoKey, ...correctionKeys);
    active = { file, videoKey, report, correction, correctionKeys };
    onAbort(signal, () => {
      active = null;
      reportTiming(timingContextLine(report));
    });
    owner.onLoaded(correction.ms / 1000);
    if (isNotice(file.cues)) owner.onFailed(entry, true);
  }

  return {
    cues: () => active?.file.cues,
    stop: task.stop,
    follow(entry: OnlineSubtitle | undefined, streamUrl: string): void {
      task.run([entry, streamUrl], (signal) => entry && start(entry, streamUrl, signal));
    },
    /** Whether the user set `offset` without automatic alignment. Undefined if this device doesn't know. */
    isTimedByHand(offset: number): boolean | undefined {
      if (offset === 0) return false;
      return active?.correction.ms === Math.round(offset * 1000) ? active.correction.byHand : undefined;
    },
    /** Call this only for corrections by the user, not when a new subtitle resets the offset to 0. */
    noteCorrection(seconds: number, isAligned: boolean): void {
      if (!active) return;
      const ms = Math.round(seconds * 1000);
      active.correction = { ms, byHand: ms !== 0 && !isAligned };
      for (const key of active.correctionKeys) timingMemory.putCorrection(active.videoKey, key, active.correction);
      if (ms !== 0) active.report.correctedMs = ms;
    },
    noteSynced(): void {
      if (active) active.report.wasSynced = true;
    },
  };
}
