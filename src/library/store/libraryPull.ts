import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import type { BackendOnline } from '#/core/requests/backendOnline';
import { errorSummary } from '#/core/requests/requestClient';
import { LIBRARY_SYNC_THROTTLE_MS } from '#/core/requests/retryDelays';
import { createTimer } from '#/core/timer';
import { mergeDismissals, parseDismissals } from '../history/continueWatchingDismissals';
import { groupDeletes } from '../queues/groupMarks';
import { isSimklWriteOutdated, settleSimklWrite } from '../queues/simklWriteQueue';
import { hasSnapshot, type SyncEngine } from '../sync/syncEngine';
import { describeSyncFailure, syncPullFailureReport } from '../sync/syncFailureDescription';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { LibraryPush } from './libraryPush';

export interface PullState {
  /** Whether a sync is running. */
  isLoading: boolean;
  /** Whether a snapshot is loading, which may contain titles that are missing here. */
  isSnapshotComing: boolean;
  /** Whether this device has never received the profile's titles from the account. False for a guest, who has none. */
  isNeverSynced: boolean;
}

export const IDLE_PULL = { isLoading: false, isSnapshotComing: false };

interface LibraryPullServices {
  delivery: LibraryDelivery;
  push: LibraryPush;
  /** Null while signed out. */
  engine(): SyncEngine | null;
  backendOnline: Pick<BackendOnline, 'tryLater'>;
  show(state: Partial<PullState>): void;
  report(event: TelemetryEvent): void;
}

/**
 * Syncs the active profile. Each run sends queued deletions, fetches the backend's changes, then sends all other queued
 * writes. Failed requests are repeated in the next run.
 *
 * Also schedules the runs: they never overlap, and start at least LIBRARY_SYNC_THROTTLE_MS apart. After a failure the
 * next run starts when the backend is online again.
 */
export function createLibraryPull(dependencies: LibraryDependencies, services: LibraryPullServices) {
  const { lists, queues, snapshots, storage, sync, clock, monotonicClock, accountProfileId } = dependencies;
  const { delivery, push, engine, backendOnline, show, report } = services;
  const timer = createTimer(monotonicClock);
  /** Identifies the latest run. A run for a profile that is no longer active is ignored when it ends. */
  let current: object | null = null;
  let startedAt = Number.NEGATIVE_INFINITY;
  /** What the next run has to fetch. */
  let wanted: 'nothing' | 'changes' | 'snapshot' = 'nothing';
  /** Whether a request has failed since the last run began. */
  let hasFailed = false;
  /** Error types that were reported since the app started. */
  const reported = new Set<string>();

  function reportOnce(errorType: string, fields: Pick<TelemetryEvent, 'errorCode' | 'message'>): void {
    if (reported.has(errorType)) return;
    reported.add(errorType);
    report({ category: 'sync', errorType, ...fields });
  }

  async function deliverHistoryDeletes(profileId: string): Promise<void> {
    for (const entries of groupDeletes(queues.historyDeletes.read(profileId))) {
      if (!(await delivery.deliverHistoryDeletes(profileId, entries))) return;
    }
  }

  async function pullDismissals(profileId: string): Promise<void> {
    try {
      const pulled = parseDismissals(await sync.getCwDismissals(profileId));
      lists.change(profileId, ({ cwDismissals }) => ({
        cwDismissals: mergeDismissals(cwDismissals, pulled, clock.now()),
      }));
    } catch (error) {
      console.warn('[Library] Continue Watching dismissals pull failed:', errorSummary(error));
      retryLater();
    }
  }

  /** Sends nothing while a snapshot is needed, which may show that another device has undone a queued change. */
  async function deliverSimklWrites(profileId: string): Promise<void> {
    if (snapshots.isNeeded(profileId) && !snapshots.isMissed(profileId)) return;
    for (const write of Object.values(queues.simklWrites.read(profileId))) {
      if (accountProfileId() !== profileId) return;
      const row = lists.of(profileId).library.find(({ imdbId }) => imdbId === write.imdbId);
      if (isSimklWriteOutdated(write, row)) {
        queues.simklWrites.change(profileId, (queue) => settleSimklWrite(queue, write));
      } else if (!(await delivery.deliverSimklWrite(profileId, write))) return;
    }
  }

  /** Sends edited titles, removals from the library, and history saves. Failed ones stay queued. */
  async function deliverRest(profileId: string) {
    await push.pushLibrary(profileId).catch(retryLater);
    for (const entry of queues.libraryDeletes.read(profileId)) await delivery.deliverLibraryDelete(profileId, entry);
    return delivery.deliverSaves(profileId);
  }

  async function run(profileId: string, source: SyncEngine, takesSnapshot: boolean): Promise<void> {
    const isActive = () => accountProfileId() === profileId;
    await deliverHistoryDeletes(profileId);
    if (takesSnapshot && snapshots.isMissed(profileId)) await deliverRest(profileId);
    if (!isActive()) return;
    await (takesSnapshot ? source.bootstrap() : source.pullRevisions());
    if (!isActive()) return;
    show({ isSnapshotComing: false, isNeverSynced: !hasSnapshot(storage, profileId) });
    await pullDismissals(profileId);
    const { isAccepted, failure } = await deliverRest(profileId);
    await deliverSimklWrites(profileId);
    if (failure) {
      const message = `history push failed on reconnect retry: ${describeSyncFailure(failure)}`;
      reportOnce('push_failed', { message });
    }
    // Fetches the rows that were just saved, since the backend merges them with its own: a film that is watched again,
    // for example, still counts as watched.
    if (isAccepted && isActive()) await source.pullRevisions();
  }

  function retryLater(): void {
    hasFailed = true;
    backendOnline.tryLater();
  }

  function reportFailure(error: unknown): void {
    console.warn('[Library] Pull sync failed:', errorSummary(error));
    const fields = syncPullFailureReport(error);
    if (fields) reportOnce('pull_failed', fields);
  }

  async function start(profileId: string, source: SyncEngine): Promise<void> {
    const own = {};
    timer.cancel();
    current = own;
    startedAt = monotonicClock.now();
    const takesSnapshot = wanted === 'snapshot' || snapshots.isNeeded(profileId);
    wanted = 'nothing';
    hasFailed = false;
    // Retries of a failed snapshot aren't shown: the library would switch to its loading state and back each time.
    show({ isLoading: true, isSnapshotComing: takesSnapshot && !snapshots.isMissed(profileId) });
    const failure = await run(profileId, source, takesSnapshot).then(
      () => undefined,
      (error) => ({ error }),
    );
    if (current !== own) return;
    current = null;
    show(IDLE_PULL);
    if (failure) {
      if (takesSnapshot) {
        wanted = 'snapshot';
        snapshots.noteMissed(profileId);
      }
      reportFailure(failure.error);
      retryLater();
    } else if (wanted !== 'nothing' || snapshots.isNeeded(profileId)) pull();
    else if (snapshots.isPending(profileId)) retryLater();
  }

  /** Starts a run as soon as possible. Calls before it starts share that run. */
  function pull(): void {
    const profileId = accountProfileId();
    const source = engine();
    if (!profileId || !source) return;
    if (wanted === 'nothing') wanted = 'changes';
    if (current) return;
    const wait = startedAt + LIBRARY_SYNC_THROTTLE_MS - monotonicClock.now();
    if (wait > 0) timer.start(wait, pull);
    else void start(profileId, source);
  }

  function pullAtOnce(): void {
    startedAt = Number.NEGATIVE_INFINITY;
    pull();
  }

  function cancel(): void {
    timer.cancel();
    if (current) show(IDLE_PULL);
    current = null;
  }

  return {
    /** Sends a profile's queued writes without fetching changes. */
    async deliverAll(profileId: string): Promise<void> {
      await deliverHistoryDeletes(profileId);
      await deliverRest(profileId);
    },
    pull,
    /** Like `pull`, but without the gap between runs. */
    pullAtOnce,
    /** For a profile that has just been loaded. */
    begin(isSnapshotWanted: boolean): void {
      cancel();
      const profileId = accountProfileId();
      show({ isNeverSynced: profileId !== null && !hasSnapshot(storage, profileId) });
      wanted = isSnapshotWanted ? 'snapshot' : 'changes';
      pullAtOnce();
    },
    /**
     * Called when the backend is online again. Starts no run if the last one succeeded and the socket has delivered all
     * changes since then.
     */
    resume(): void {
      const hasMissedNothing = current !== null || engine()?.isLiveSince(startedAt + LIBRARY_SYNC_THROTTLE_MS);
      if (hasFailed || !hasMissedNothing) pull();
    },
    retryLater,
    cancel,
  };
}

export type LibraryPull = ReturnType<typeof createLibraryPull>;
