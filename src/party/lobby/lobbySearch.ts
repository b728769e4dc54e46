import type { AddonStream } from '#/addons/addonTypes';
import { LOBBY_RETRY_DELAYS_MS } from '#/addons/protocol/requestLimits';
import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import type { AddonFailure } from '#/sources/search/scanRules';

/** Asks all add-ons but those named. */
export type LobbyQuery = (
  without: ReadonlySet<string | undefined>,
  onStreams: (streams: AddonStream[]) => void,
  onFailed: (addonName: string, word: string, manifestId: string) => void,
) => Promise<unknown>;

interface LobbySearchListener {
  onStreams(streams: AddonStream[]): void;
  /** All have answered or failed. Null: the search itself has failed. */
  onEnd(failures: AddonFailure[] | null): void;
}

/**
 * Asks the add-ons for sources. One that did not answer may only have had to wake up, so it is asked again a few times:
 * in a lobby people wait for each other anyway.
 */
export function startLobbySearch(clock: Clock, query: LobbyQuery, { onStreams, onEnd }: LobbySearchListener) {
  const listed = new Set<string | undefined>();
  const retry = createTimer(clock);
  let isStopped = false;
  let isAsking = false;
  let retries = 0;

  function takeStreams(streams: AddonStream[]): void {
    if (isStopped) return;
    for (const { addonId } of streams) listed.add(addonId);
    onStreams(streams);
  }

  async function ask(): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    const failures: AddonFailure[] = [];
    const hasRun = await query(listed, takeStreams, (_name, word, manifestId) =>
      failures.push({ word, manifestId }),
    ).then(
      () => true,
      () => false,
    );
    isAsking = false;
    if (isStopped) return;
    const delay = LOBBY_RETRY_DELAYS_MS[retries++];
    if (failures.length > 0 && delay !== undefined) retry.start(delay, ask);
    onEnd(hasRun ? failures : null);
  }

  void ask();
  return {
    /** Those that have given nothing so far. */
    askAgain(): void {
      retry.cancel();
      retries = 0;
      void ask();
    },
    stop(): void {
      isStopped = true;
      retry.cancel();
    },
  };
}
