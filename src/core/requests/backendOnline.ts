import { type Clock, monotonicClock } from '#/core/clock';
import { onNetworkReturn } from '#/core/network';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { createTimer } from '#/core/timer';
import { type AppStateValue, onAppStateChange } from '#/platform/device/appState';
import { createListeners, type Unsubscribe } from '#/platform/subscription';
import { BACKEND_FIRST_DELAY_MS, BACKEND_MAX_DELAY_MS } from './retryDelays';
import { createUnsentWork } from './unsentWork';

interface BackendOnlineServices {
  clock: Clock;
  onNetworkReturn(listener: () => void): Unsubscribe;
  subscribeAccessToken(listener: (isHeld: boolean) => void): Unsubscribe;
  onAppStateChange(listener: (state: AppStateValue) => void): Unsubscribe;
}

/** After this long without a failure, the retry delay starts over. */
const CALM_MS = 300_000;
/** Requests this soon after `backendOnline` has called its subscribers are assumed to come from them. */
const ROUND_MS = 10_000;

/**
 * Calls its subscribers when the backend can probably be reached: the network or the sync socket is back, a session has
 * begun or was restored, the backend responds again, or the user returns to the app while a retry is due. It also calls
 * them after each `tryLater`, with a growing delay. Simultaneous causes lead to a single call.
 *
 * Subscribers then repeat what has failed and send what is unsent. `sendUnsent` sends at once, for a user who is
 * about to leave.
 */
export function createBackendOnline(services: BackendOnlineServices) {
  const { clock } = services;
  const reached = createListeners('backendOnline');
  const timer = createTimer(clock);
  let delay = BACKEND_FIRST_DELAY_MS;
  let triedLaterAt = Number.NEGATIVE_INFINITY;
  let isDue = false;
  let emittedAt = Number.NEGATIVE_INFINITY;
  /** Whether the latest request got no response. */
  let isSilent = false;

  function emitAfter(ms: number): void {
    isDue = true;
    timer.start(ms, () => {
      isDue = false;
      emittedAt = clock.now();
      reached.emit();
    });
  }

  /** Calls the subscribers asynchronously, so that the caller can process its response first. */
  function emitNow(): void {
    delay = BACKEND_FIRST_DELAY_MS;
    emitAfter(0);
  }

  return {
    ...createUnsentWork(clock),
    subscribe: reached.add,

    /** For a failed request: calls the subscribers after a delay. Concurrent failures share that call. */
    tryLater(): void {
      if (clock.now() - triedLaterAt > CALM_MS) delay = BACKEND_FIRST_DELAY_MS;
      triedLaterAt = clock.now();
      if (isDue) return;
      emitAfter(delay);
      delay = Math.min(delay * 2, BACKEND_MAX_DELAY_MS);
    },

    /**
     * Records whether the backend responded to a request, even with a refusal. The first response after an unanswered
     * request calls the subscribers. Requests that they send don't count: if one route always responds and another
     * never does, the calls would never end.
     */
    noteRequest(wasAnswered: boolean): void {
      const isOfRound = clock.now() - emittedAt < ROUND_MS;
      if (wasAnswered && isSilent && !isOfRound) emitAfter(0);
      isSilent = !wasAnswered && (isSilent || !isOfRound);
    },

    noteSocketConnected: emitNow,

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
