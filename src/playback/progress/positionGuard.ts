import type { HistoryItem, HistoryUpdateSource } from '#/library/history/historyItem';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import type { EngineContext } from '../engine/engineContext';
import { isClip, isRunning } from '../engine/engineTransitions';
import { trackedVideo } from './historyRow';

export const SAVE_AFTER_S = 60;
/** Smaller differences between positions are ignored, since the backend stores whole seconds. */
const SAME_POSITION_S = 5;
/** Shorter pauses don't restart the minute, since a party may pause more often, also for a member who is buffering. */
const LONG_PAUSE_MS = 30_000;
const AWAY_MS = 120_000;
/** How long a device needs after start or wake-up to receive the history of other devices. */
const CATCH_UP_MS = 30_000;

/**
 * Protects the viewer's position in the history. Playback that continues from there is saved at once, playback from
 * elsewhere only after a minute. All of the player's history writes go through here.
 */
export function createPositionGuard(engine: EngineContext) {
  const { library, isLibraryLoading } = engine.services;
  const { resumeTime = 0, lastTime, sourceInfo } = engine.input;
  /** The viewer's position in the history, as far as this device knows. */
  let savedPosition = resumeTime;
  let playedAt = engine.now().wall;
  // History from other devices may still arrive for `CATCH_UP_MS` after these two times.
  const openedAt = engine.now().monotonic;
  let awayUntil = Number.NEGATIVE_INFINITY;
  // In a party, the film starts at the host's position, which is saved only after a minute.
  let secondsToPlay = sourceInfo.inParty ? SAVE_AFTER_S : 0;

  function wait(): void {
    secondsToPlay = SAVE_AFTER_S;
  }

  /** Restarts the minute, since the film must play without a long pause before its position is saved. */
  function interrupt(): void {
    if (secondsToPlay > 0) wait();
  }

  function isAccepted(): boolean {
    const { wall, monotonic } = engine.now();
    const video = trackedVideo(engine.input);
    const row = video && library.getProgress(video.imdbId, video.season, video.episode);
    if (row?.currentTime !== undefined && Math.abs(row.currentTime - savedPosition) > SAME_POSITION_S) {
      const { pendingResume, time } = engine.state;
      const hasOnlyResumed =
        !isClip(engine.state) &&
        savedPosition === lastTime?.currentTime &&
        Math.abs((pendingResume ?? time) - savedPosition) * 1000 < CATCH_UP_MS;
      const target = resumeSecondsFor(row);
      savedPosition = row.currentTime;
      wait();
      // The film resumed before the library had loaded, so it jumps to the newer position.
      if (hasOnlyResumed && target !== undefined) engine.seek(target);
    }
    if (wall - playedAt > AWAY_MS) {
      awayUntil = monotonic;
      interrupt();
    }
    return secondsToPlay === 0;
  }

  function maySavePosition(): boolean {
    if (!isAccepted()) return false;
    const catchingUpSince = isLibraryLoading() ? Math.max(openedAt, awayUntil) : awayUntil;
    return engine.now().monotonic - catchingUpSince >= CATCH_UP_MS;
  }

  return {
    wait,
    /**
     * Whether the film may be marked as finished. If another device has changed the history, the film must play for a
     * minute first, and may jump to the newer position. Doesn't wait for history that may still arrive.
     */
    isAccepted,
    /**
     * Whether a position may be saved. Also waits for history from other devices, where the film may have played
     * further.
     */
    maySavePosition,
    write(row: HistoryItem, skipPush: boolean, reason: HistoryUpdateSource): void {
      savedPosition = row.currentTime ?? savedPosition;
      library.updateProgress(row, skipPush, reason);
    },
    onSecond(): void {
      // Detects a long pause or sleep before `playedAt` is updated.
      isAccepted();
      const { wall } = engine.now();
      if (!isRunning(engine.state)) {
        if (wall - playedAt > LONG_PAUSE_MS) interrupt();
      } else if (!engine.state.buffering) {
        playedAt = wall;
        secondsToPlay = Math.max(0, secondsToPlay - 1);
      }
    },
  };
}

export type PositionGuard = ReturnType<typeof createPositionGuard>;
