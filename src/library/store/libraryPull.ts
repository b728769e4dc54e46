import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import { LIBRARY_GAP_MS } from '#/core/requests/accountWaits';
import type { BackendOnline } from '#/core/requests/backendOnline';
import { errorSummary } from '#/core/requests/requestClient';
import { createTimer } from '#/core/timer';
import { mergeDismissals, parseDismissals } from '../history/continueWatchingDismissals';
import { deletesTogether } from '../queues/marksTogether';
import { isSimklWriteOutdated, settleSimklWrite } from '../queues/simklWriteQueue';
import type { SyncEngine } from '../sync/syncEngine';
import { describeSyncFailure, syncPullFailureReport } from '../sync/syncFailureDescription';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { LibraryPush } from './libraryPush';

/** For whoever looks on. */
export interface PullState {
  /** While the profile and the account are being brought together. */
  isLoading: boolean;
  /** All that the account has of the profile is on its way: what is missing here may be among it. */
  isSnapshotComing: boolean;
}

export const AT_REST: PullState = { isLoading: false, isSnapshotComing: false };

interface LibraryPullServices {
  delivery: LibraryDelivery;
  push: LibraryPush;
  /** While someone is signed in. */
  engine(): SyncEngine | null;
  reach: Pick<BackendOnline, 'tryLater'>;
  show(state: Partial<PullState>): void;
  report(event: TelemetryEvent): void;
}

/**
 * Brings the active profile and the account together: first the deletions that wait here, then what is new there, then
 * all else that waits. It never fails; what did not arrive waits for the next run.
 *
 * It also decides when the next run begins: as soon as the one before is over and has begun a while ago. After a failure
 * it waits for the signal that the account can be reached.
 */
export function createLibraryPull(dependencies: LibraryDependencies, services: LibraryPullServices) {
  const { lists, queues, snapshots, sync, clock, monotonicClock, accountProfileId } = dependencies;
  const { delivery, push, engine, reach, show, report } = services;
  const timer = createTimer(monotonicClock);
  /** The run that counts; one for a profile that is no longer shown ends without a word. */
  let current: object | null = null;
  let startedAt = Number.NEGATIVE_INFINITY;
  /** What the next run is for. */
  let wanted: 'nothing' | 'changes' | 'snapshot' = 'nothing';
  /** Something was not sent or not heard since the last run began. */
  let hasFailed = false;
  /** Each kind of failure is reported once in a run of the app. */
  const reported = new Set<string>();

  function reportOnce(errorType: string, fields: Pick<TelemetryEvent, 'errorCode' | 'message'>): void {
    if (reported.has(errorType)) return;
    reported.add(errorType);
    report({ category: 'sync', errorType, ...fields });
  }

  async function deliverHistoryDeletes(profileId: string): Promise<void> {
    for (const entries of deletesTogether(queues.historyDeletes.read(profileId))) {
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

  /** Where another device has undone what was done here, the lists may know it only by a snapshot. */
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

  /** What is not sent stays marked. */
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
    show({ isSnapshotComing: false });
    await pullDismissals(profileId);
    const { isAccepted, failure } = await deliverRest(profileId);
    await deliverSimklWrites(profileId);
    if (failure) {
      const message = `history push failed on reconnect retry: ${describeSyncFailure(failure)}`;
      reportOnce('push_failed', { message });
    }
    // The account joins a save with what it has: a film that was begun again is still a watched one there.
    if (isAccepted && isActive()) await source.pullRevisions();
  }

  function retryLater(): void {
    hasFailed = true;
    reach.tryLater();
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
    // After one that failed nobody knows whether it comes: a Library would say with each try that it loads, and stop again.
    show({ isLoading: true, isSnapshotComing: takesSnapshot && !snapshots.isMissed(profileId) });
    const failure = await run(profileId, source, takesSnapshot).then(
      () => undefined,
      (error) => ({ error }),
    );
    if (current !== own) return;
    current = null;
    show(AT_REST);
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

  /** There may be changes. Several reasons at the same time are one. */
  function pull(): void {
    const profileId = accountProfileId();
    const source = engine();
    if (!profileId || !source) return;
    if (wanted === 'nothing') wanted = 'changes';
    if (current) return;
    const wait = startedAt + LIBRARY_GAP_MS - monotonicClock.now();
    if (wait > 0) timer.start(wait, pull);
    else void start(profileId, source);
  }

  function pullAtOnce(): void {
    startedAt = Number.NEGATIVE_INFINITY;
    pull();
  }

  function cancel(): void {
    timer.cancel();
    if (current) show(AT_REST);
    current = null;
  }

  return {
    /** Only sends, also for a profile that is no longer shown. */
    async deliverAll(profileId: string): Promise<void> {
      await deliverHistoryDeletes(profileId);
      await deliverRest(profileId);
    },
    pull,
    /** For changes that can't wait. */
    pullAtOnce,
    /** For a profile that has just been loaded. */
    begin(isSnapshotWanted: boolean): void {
      cancel();
      wanted = isSnapshotWanted ? 'snapshot' : 'changes';
      pullAtOnce();
    },
    /** The account can be reached. What the live line told since the last run need not be asked for. */
    resume(): void {
      const hasMissedNothing = current !== null || engine()?.isLiveSince(startedAt + LIBRARY_GAP_MS);
      if (hasFailed || !hasMissedNothing) pull();
    },
    retryLater,
    cancel,
  };
}

export type LibraryPull = ReturnType<typeof createLibraryPull>;
