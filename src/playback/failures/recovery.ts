import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import type { VideoFailure } from '#/platform/video/videoView';

export interface Recovery {
  /**
   * - `none`: no recovery is running.
   * - `askingForLink`: a cached link was dead before the start, and a fresh one was requested.
   * - `openingFreshLink`: the fresh link is loading.
   * - `reconnecting`: the watchdog waits, reopens the view or requests a fresh link, until the film plays.
   * - `stopped`: the view has stopped. The error is or will be shown, or the film counts as ended.
   */
  state: 'none' | 'askingForLink' | 'openingFreshLink' | 'reconnecting' | 'stopped';
  /** The failure that started the recovery. */
  failure: { error: VideoFailure; telemetryType: string } | null;
  /** The failure after which "mpv" took over from the "exo" engine. Kept until "mpv" plays. */
  firstEngineReport: PlaybackErrorReport | null;
}

export const NO_RECOVERY: Recovery = { state: 'none', failure: null, firstEngineReport: null };

/** Whether further errors of the view only repeat the one being handled. */
export const isHandlingError = ({ state }: Recovery): boolean => state === 'askingForLink' || state === 'stopped';
