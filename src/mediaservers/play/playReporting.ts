import type { Clock } from '#/core/clock';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { Unsubscribe } from '#/platform/subscription';
import type { MediaServerClient, PlaybackReport } from '../client/mediaServerClient';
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

/**
 * Reports a play to its server: the start, the position every ten seconds and after a pause or seek, the watched mark,
 * and the end. Also reports the play as stopped when the page closes, and while it is paused and the app is hidden.
 */
export function startPlayReporting(ref: ServerPlayRef, getters: PlaybackGetters, services: ReportingServices) {
  const { plays, clock } = services;
  const positionMs = () => Math.max(0, getters.position()) * 1000;
  let isRunning = false;
  let wasPaused: boolean | undefined;
  let hasSought = false;
  let reportedAt = 0;
  let endTick: Unsubscribe;

  /** Failures are ignored, since the next report replaces this one. */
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
    reportedAt = clock.now();
    const keepPlayed = plays.finished.has(ref);
    send((client, report) => (runs ? client.reportPlaying(report) : client.reportStopped(report, { keepPlayed })));
  }

  const updateRunning = () => setRunning(!(services.isHidden() && getters.paused()));

  function tick(): void {
    endTick = clock.after(TICK_MS, tick);
    if (plays.serverPlayStopped(ref)) return;
    if (!plays.finished.has(ref) && getters.finished()) {
      plays.finished.add(ref);
      send((client) => client.setPlayed(ref.itemId, true));
    }
    updateRunning();
    const paused = getters.paused();
    const isDue = hasSought || paused !== (wasPaused ?? paused) || clock.now() - reportedAt >= PROGRESS_MS;
    wasPaused = paused;
    if (!isRunning || !isDue) return;
    hasSought = false;
    reportedAt = clock.now();
    send((client, report) => client.reportProgress(report));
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
      for (const end of ends) end();
    },
  };
}
