import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { failureWords } from '#/core/requests/requestClient';
import type { Unsubscribe } from '#/platform/subscription';
import { mergeDismissals, parseDismissals } from '../history/continueWatchingDismissals';
import type { SyncEngine } from '../sync/syncEngine';
import { describeSyncFailure, syncPullFailureReport } from '../sync/syncFailureDescription';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { LibraryPush } from './libraryPush';

/** The least time between two runs, and how long a run that came too early waits. */
const PULL_THROTTLE_MS = 10_000;
/** How long after a failure it is tried again. */
const RETRY_MS = 60_000;

interface LibraryPullServices {
  delivery: LibraryDelivery;
  push: LibraryPush;
  /** While someone is signed in. */
  engine(): SyncEngine | null;
  showLoading(isLoading: boolean): void;
  report(event: TelemetryEvent): void;
}

/**
 * Brings the active profile and the account together: first the deletions that wait here, then what is new there, then
 * all else that waits. It never fails; what did not arrive waits for the next run.
 */
export function createLibraryPull(dependencies: LibraryDependencies, services: LibraryPullServices) {
  const { lists, queues, snapshots, sync, clock, accountProfileId } = dependencies;
  const { delivery, push, engine, showLoading, report } = services;
  let startedAt = Number.NEGATIVE_INFINITY;
  let runs = 0;
  let isSnapshotWanted = false;
  let endTrailing: Unsubscribe | null = null;
  let endRetry: Unsubscribe | null = null;
  /** Each kind of failure is reported once in a run of the app. */
  const reported = new Set<string>();

  function reportOnce(errorType: string, fields: Pick<TelemetryEvent, 'errorCode' | 'message'>): void {
    if (reported.has(errorType)) return;
    reported.add(errorType);
    report({ category: 'sync', errorType, ...fields });
  }

  async function deliverHistoryDeletes(profileId: string): Promise<void> {
    for (const entry of queues.historyDeletes.read(profileId)) {
      if (!(await delivery.deliverHistoryDelete(profileId, entry))) return;
    }
  }

  async function pullDismissals(profileId: string): Promise<void> {
    try {
      const pulled = parseDismissals(await sync.getCwDismissals(profileId));
      lists.change(profileId, ({ cwDismissals }) => ({
        cwDismissals: mergeDismissals(cwDismissals, pulled, clock.now()),
      }));
    } catch (error) {
      console.warn('[Library] Continue Watching dismissals pull failed:', failureWords(error));
      retryLater();
    }
  }

  async function deliverSimklWrites(profileId: string): Promise<void> {
    for (const write of Object.values(queues.simklWrites.read(profileId))) {
      if (accountProfileId() !== profileId || !(await delivery.deliverSimklWrite(profileId, write))) return;
    }
  }

  async function run(profileId: string, source: SyncEngine, takesSnapshot: boolean): Promise<void> {
    const isActive = () => accountProfileId() === profileId;
    await deliverHistoryDeletes(profileId);
    if (!isActive()) return;
    await (takesSnapshot ? source.bootstrap() : source.pullRevisions());
    if (!isActive()) return;
    await pullDismissals(profileId);
    // What is not sent stays marked.
    await push.pushLibrary(profileId).catch(() => {});
    for (const entry of queues.libraryDeletes.read(profileId)) await delivery.deliverLibraryDelete(profileId, entry);
    await deliverSimklWrites(profileId);
    const { isAccepted, failure } = await delivery.deliverSaves(profileId);
    if (failure) {
      const message = `history push failed on reconnect retry: ${describeSyncFailure(failure)}`;
      reportOnce('push_failed', { message });
    }
    // The account may have made more of the saves than was sent.
    if (isAccepted && isActive()) await source.pullRevisions();
  }

  const hasQueuedWrites = (profileId: string) =>
    queues.isLibraryDirty(profileId) ||
    [queues.history, queues.historyDeletes, queues.libraryDeletes].some(
      (queue) => Object.keys(queue.read(profileId)).length > 0,
    );

  function cancel(): void {
    endTrailing?.();
    endRetry?.();
    endTrailing = null;
    endRetry = null;
  }

  function pullSoon(): void {
    endTrailing ??= clock.after(PULL_THROTTLE_MS, () => {
      endTrailing = null;
      void pullFromServer();
    });
  }

  /** While something could not be sent. */
  function retryLater(): void {
    endRetry ??= clock.after(RETRY_MS, () => void pullFromServer());
  }

  async function pullFromServer({ snapshot = false } = {}): Promise<void> {
    const profileId = accountProfileId();
    if (!profileId) return;
    isSnapshotWanted ||= snapshot;
    const now = clock.now();
    if (now - startedAt < PULL_THROTTLE_MS) return pullSoon();
    const source = engine();
    if (!source) return;
    cancel();
    startedAt = now;
    const takesSnapshot = isSnapshotWanted || !snapshots.isDeltaReady(profileId);
    isSnapshotWanted = false;
    runs += 1;
    showLoading(true);
    try {
      await run(profileId, source, takesSnapshot);
    } catch (error) {
      isSnapshotWanted ||= takesSnapshot;
      if (accountProfileId() === profileId) {
        console.warn('[Library] Pull sync failed:', failureWords(error));
        const fields = syncPullFailureReport(error);
        if (fields) reportOnce('pull_failed', fields);
      }
    }
    runs -= 1;
    showLoading(runs > 0);
    if (accountProfileId() !== profileId) return;
    if (hasQueuedWrites(profileId)) retryLater();
    else if (!snapshots.isDeltaReady(profileId)) pullSoon();
  }

  return {
    pullFromServer,
    /** For news that can't wait. */
    pullAtOnce(): void {
      startedAt = Number.NEGATIVE_INFINITY;
      void pullFromServer();
    },
    pullSoon,
    retryLater,
    cancel,
  };
}

export type LibraryPull = ReturnType<typeof createLibraryPull>;
