import type { AddonStream } from '#/addons/addonTypes';
import { WAKE_UP_RETRY_DELAYS_MS } from '#/addons/protocol/requestLimits';
import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import type { AddonFailure } from '#/sources/search/scanRules';

/** Queries all add-ons except those in `without`, and if none has a source that plays, the user's own files. */
export type LobbyQuery = (
  without: ReadonlySet<string | undefined>,
  onStreams: (streams: AddonStream[]) => void,
  onFailed: (addonName: string, word: string, manifestId: string) => void,
) => Promise<unknown>;

interface LobbySearchListener {
  onStreams(streams: AddonStream[]): void;
  /** Called when all add-ons have responded or failed. `failures` is null if the search itself failed. */
  onEnd(failures: AddonFailure[] | null): void;
}

/**
 * Searches the add-ons for sources. Retries failed ones a few times, since a sleeping add-on may need time to wake up.
 */
export function startLobbySearch(clock: Clock, query: LobbyQuery, { onStreams, onEnd }: LobbySearchListener) {
  const listed = new Set<string | undefined>();
  const retryTimer = createTimer(clock);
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
    const delay = WAKE_UP_RETRY_DELAYS_MS[retries++];
    if (failures.length > 0 && delay !== undefined) retryTimer.start(delay, ask);
    onEnd(hasRun ? failures : null);
  }

  void ask();
  return {
    /** Retries the add-ons without results now, instead of after the delay. */
    retry(): void {
      retryTimer.cancel();
      retries = 0;
      void ask();
    },
    stop(): void {
      isStopped = true;
      retryTimer.cancel();
    },
  };
}
