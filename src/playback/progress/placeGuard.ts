import type { HistoryItem, HistoryUpdateSource } from '#/library/history/historyItem';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import type { EngineContext } from '../engine/engineContext';
import { isRunning, SETTLING_S } from '../engine/engineTransitions';
import { trackedVideo } from './historyRow';

export const ACCEPTED_AFTER_S = 60;
/** The account keeps whole seconds. */
const SAME_PLACE_S = 5;
const AWAY_MS = 120_000;
/** How long a device that has just started or woken takes to receive what was watched on the others. */
const CATCH_UP_MS = 30_000;

/**
 * The viewer's place in the history moves along with a film that has gone on from there. Any other film must first play for
 * a minute. All of the player's writes to the history pass here.
 */
export function createPlaceGuard(engine: EngineContext) {
  const { library, isLibraryLoading } = engine.services;
  const { resumeTime = 0, lastTime, sourceInfo } = engine.input;
  /** The viewer's place, as far as this device knows. */
  let place = resumeTime;
  let playedAt = engine.now().wall;
  // From these two times on, the device receives what was watched on the others meanwhile.
  const openedAt = engine.now().monotonic;
  let awayUntil = Number.NEGATIVE_INFINITY;
  // A party begins where its host is.
  let secondsToPlay = sourceInfo.inParty ? ACCEPTED_AFTER_S : 0;

  function wait(): void {
    secondsToPlay = ACCEPTED_AFTER_S;
  }

  /** The minute has to be played without a break. */
  function interrupt(): void {
    if (secondsToPlay > 0) wait();
  }

  function isAccepted(): boolean {
    const { wall, monotonic } = engine.now();
    const video = trackedVideo(engine.input);
    const row = video && library.getProgress(video.imdbId, video.season, video.episode);
    if (row?.currentTime !== undefined && Math.abs(row.currentTime - place) > SAME_PLACE_S) {
      const { pendingResume, time } = engine.state;
      const hasOnlyResumed = place === lastTime?.currentTime && Math.abs((pendingResume ?? time) - place) < SETTLING_S;
      const target = resumeSecondsFor(row);
      place = row.currentTime;
      wait();
      // The film was resumed before the library had loaded, so it goes on from the newer place.
      if (hasOnlyResumed && target !== undefined) engine.seek(target);
    }
    if (wall - playedAt > AWAY_MS) {
      awayUntil = monotonic;
      interrupt();
    }
    return secondsToPlay === 0;
  }

  function mayMovePlace(): boolean {
    if (!isAccepted()) return false;
    const catchingUpSince = isLibraryLoading() ? Math.max(openedAt, awayUntil) : awayUntil;
    return engine.now().monotonic - catchingUpSince >= CATCH_UP_MS;
  }

  return {
    wait,
    /** Enough to mark the film as finished: nothing that was watched on other devices changes that. */
    isAccepted,
    /** A position also waits until this device has heard whether another one has gone on from there. */
    mayMovePlace,
    write(row: HistoryItem, skipPush: boolean, reason: HistoryUpdateSource): void {
      place = row.currentTime ?? place;
      library.updateProgress(row, skipPush, reason);
    },
    onSecond(): void {
      // Notices a long pause or sleep before this second ends it.
      isAccepted();
      if (!isRunning(engine.state)) interrupt();
      else if (!engine.state.buffering) {
        playedAt = engine.now().wall;
        secondsToPlay = Math.max(0, secondsToPlay - 1);
      }
    },
  };
}

export type PlaceGuard = ReturnType<typeof createPlaceGuard>;
