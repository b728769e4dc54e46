import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import type { VideoFailure } from '#/platform/video/videoView';

/** What is being done about the last failure. */
export interface Recovery {
  /**
   * - `none`: nothing is wrong, or a view has just been opened anew.
   * - `askingForLink`: a remembered link was dead before the start, and its add-on is asked for a fresh one.
   * - `openingFreshLink`: it has given one, which is yet to load.
   * - `reconnecting`: the watchdog waits, opens the view again or renews the link, until the film moves on.
   * - `stopped`: the view plays no more. The error is shown or soon will be, or came so late that the film has ended.
   *
   * Of a view whose failure is being answered, or that has stopped, further errors are only echoes.
   */
  state: 'none' | 'askingForLink' | 'openingFreshLink' | 'reconnecting' | 'stopped';
  /** The failure that began it. */
  failure: { error: VideoFailure; telemetryType: string } | null;
  /** The first engine's failure, for as long as the second one has not played. */
  firstEngineReport: PlaybackErrorReport | null;
}

export const NO_RECOVERY: Recovery = { state: 'none', failure: null, firstEngineReport: null };

/** Whether a view's error is only the echo of the one that is being dealt with. */
export const isEcho = ({ state }: Recovery): boolean => state === 'askingForLink' || state === 'stopped';
