import type { Clock } from '#/core/clock';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { Unsubscribe } from '#/platform/subscription';
import type { MediaServerClient, PlaybackReport } from '../client/mediaServerClient';
import { progressEvents } from '../progressEvents';
import type { ServerPlays } from './serverPlay';

export interface PlaybackGetters {
  /** In seconds. */
  position(): number;
  paused(): boolean;
  /** Whether the title counts as watched at the current position. */
  finished(): boolean;
}

export interface ReportingServices {
  plays: ServerPlays;
  clock: Clock;
  isHidden(): boolean;
  onAppStateChange(listener: () => void): Unsubscribe;
  onPageUnload(listener: () => void): Unsubscribe;
}

const TICK_MS = 1000;
const PROGRESS_MS = 10_000;
/** A server ends a conversion after a minute without reports, and starts it again when the film goes on. */
const LONG_PAUSE_MS = 60_000;

/**
 * Reports a play to its server: the start, the position every ten seconds and after a pause or seek, the watched mark,
 * and the end. The position of a pause is reported only until the server has it, since the viewer may watch on elsewhere.
 *
 * A paused play counts as stopped after a minute, or as soon as the app is hidden and the server has the position. Every
 * play counts as stopped when the page closes.
 */
export function startPlayReporting(ref: ServerPlayRef, getters: PlaybackGetters, services: ReportingServices) {
  const { plays, clock } = services;
  const positionMs = () => Math.max(0, getters.position()) * 1000;
  let isRunning = false;
  let wasPaused: boolean | undefined;
  let hasSought = false;
  let reportedAt = 0;
  /** When the film last played or was sought. */
  let activeAt = clock.now();
  /** Whether the latest report of the position has failed. */
  let hasFailed = false;
  let endTick: Unsubscribe;

  const isLongPause = () => clock.now() - activeAt >= LONG_PAUSE_MS;

  /** Ignores failures. Only a missed position matters, which `tick` reports again. */
  function send(request: (client: MediaServerClient, report: PlaybackReport) => Promise<void>): void {
    const report = { ...ref, positionMs: positionMs(), isPaused: getters.paused() };
    plays
      .clientOf(ref.entryId)
      .then((client) => (client ? request(client, report) : undefined))
      .catch(() => {});
  }

  function setRunning(runs: boolean): void {
    if (runs === isRunning || plays.serverPlayStopped(ref)) return;
    isRunning = runs;
    // After a long pause, the server must keep its own position. It does so for a play that has failed.
    const failed = isLongPause();
    reportedAt = clock.now();
    const keepPlayed = plays.finished.has(ref);
    send((client, report) =>
      runs ? client.reportPlaying(report) : client.reportStopped({ ...report, failed }, { keepPlayed }),
    );
  }

  function updateRunning(): void {
    if (!getters.paused() || hasSought) setRunning(true);
    else if (isLongPause() || (services.isHidden() && !hasFailed)) setRunning(false);
  }

  function tick(): void {
    endTick = clock.after(TICK_MS, tick);
    if (plays.serverPlayStopped(ref)) return;
    if (!plays.finished.has(ref) && getters.finished()) {
      plays.finished.add(ref);
      send((client) => client.setPlayed(ref.itemId, true));
    }
    const paused = getters.paused();
    if (!paused || hasSought) activeAt = clock.now();
    updateRunning();
    const isOutdated = (!paused || hasFailed) && clock.now() - reportedAt >= PROGRESS_MS;
    const isDue = hasSought || paused !== (wasPaused ?? paused) || isOutdated;
    wasPaused = paused;
    if (!isRunning || !isDue) return;
    hasSought = false;
    reportedAt = clock.now();
    const setFailed = (failed: boolean) => () => {
      hasFailed = failed;
    };
    send((client, report) => client.reportProgress(report).then(setFailed(false), setFailed(true)));
  }

  const ends = [
    plays.registerActiveServerPlay(ref, positionMs),
    services.onAppStateChange(updateRunning),
    services.onPageUnload(() => setRunning(false)),
  ];
  // An earlier play with the same `ref` may have finished, which doesn't count for this one.
  plays.finished.delete(ref);
  setRunning(true);
  endTick = clock.after(TICK_MS, tick);

  return {
    /** Makes the next tick report the position. */
    noteSeek(): void {
      hasSought = true;
    },
    end(): void {
      endTick();
      if (isRunning) plays.endServerPlay(ref, positionMs());
      else progressEvents.emit(ref.entryId);
      for (const end of ends) end();
    },
  };
}
