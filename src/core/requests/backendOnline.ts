import { type Clock, monotonicClock } from '#/core/clock';
import { onNetworkReturn } from '#/core/network';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { createTimer } from '#/core/timer';
import { type AppStateValue, onAppStateChange } from '#/platform/device/appState';
import { createListeners, type Unsubscribe } from '#/platform/subscription';
import { REACH_FIRST_DELAY_MS, REACH_LAST_DELAY_MS } from './accountWaits';
import { createUnsentWork } from './unsentWork';

interface BackendOnlineServices {
  clock: Clock;
  onNetworkReturn(listener: () => void): Unsubscribe;
  subscribeAccessToken(listener: (isHeld: boolean) => void): Unsubscribe;
  onAppStateChange(listener: (state: AppStateValue) => void): Unsubscribe;
}

/** A failure after this long without one is the first of a new outage. */
const CALM_MS = 300_000;
/** What follows a signal for so long is taken for its followers' requests. */
const ROUND_MS = 10_000;

/**
 * The signal "the account can be reached". It comes when there is hope: the network or the live socket is back, a session
 * has begun or was restored, the backend answers again after it did not, or the user returns while something waits. It
 * also comes after each `tryLater`, with one delay that grows from time to time.
 *
 * Whoever follows it decides what that means: ask for what has not been told yet, and send what waits. One that lacks
 * nothing, or is asking already, lets it pass. Several causes at the same time are one signal.
 *
 * Whoever is about to leave need not wait for it: `sendUnsent` has everybody send what waits.
 */
export function createBackendOnline(services: BackendOnlineServices) {
  const { clock } = services;
  const reached = createListeners('backendOnline');
  const timer = createTimer(clock);
  let delay = REACH_FIRST_DELAY_MS;
  let triedLaterAt = Number.NEGATIVE_INFINITY;
  /** A signal is due. */
  let isDue = false;
  let emittedAt = Number.NEGATIVE_INFINITY;
  /** The latest request had no answer. */
  let isSilent = false;

  function emitAfter(ms: number): void {
    isDue = true;
    timer.start(ms, () => {
      isDue = false;
      emittedAt = clock.now();
      reached.emit();
    });
  }

  /** In a moment: whoever got the answer that gives hope takes it first. */
  function emitNow(): void {
    delay = REACH_FIRST_DELAY_MS;
    emitAfter(0);
  }

  return {
    ...createUnsentWork(clock),
    subscribe: reached.add,

    /** For whoever could not ask or send: the signal comes again. Those who fail meanwhile share it. */
    tryLater(): void {
      if (clock.now() - triedLaterAt > CALM_MS) delay = REACH_FIRST_DELAY_MS;
      triedLaterAt = clock.now();
      if (isDue) return;
      emitAfter(delay);
      delay = Math.min(delay * 2, REACH_LAST_DELAY_MS);
    },

    /**
     * What became of a request to the backend. A refusal is an answer. The requests that a signal brought about say
     * nothing new: where one route always answers and another never does, they would call for the next signal at once.
     */
    noteRequest(wasAnswered: boolean): void {
      const isOfRound = clock.now() - emittedAt < ROUND_MS;
      if (wasAnswered && isSilent && !isOfRound) emitAfter(0);
      isSilent = !wasAnswered && (isSilent || !isOfRound);
    },

    /** The live socket has connected, at first or again. */
    noteSocketConnected: emitNow,

    /** Follows the device and the session until the answer is called. */
    connect(): Unsubscribe {
      const ends = [
        services.onNetworkReturn(emitNow),
        services.subscribeAccessToken((isHeld) => {
          if (isHeld) emitNow();
        }),
        services.onAppStateChange((state) => {
          if (state === 'active' && isDue) emitNow();
        }),
      ];
      return () => {
        for (const end of ends) end();
        timer.cancel();
        isDue = false;
      };
    },
  };
}

export type BackendOnline = ReturnType<typeof createBackendOnline>;

export const backendOnline = createBackendOnline({
  clock: monotonicClock,
  onNetworkReturn,
  subscribeAccessToken,
  onAppStateChange,
});
