import { errorSummary } from '#/core/requests/requestClient';
import { SYNC_DEBOUNCE_MS } from '#/core/requests/retryDelays';
import type { Unsubscribe } from '#/platform/subscription';
import type { ChangedMarks } from '../items/libraryMarks';
import { applyLibraryRenames } from '../items/libraryRowRules';
import type { LibraryPushReply } from '../sync/libraryPushReplies';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { LibraryPull } from './libraryPull';

/** Sends edited titles to the backend, debounced. */
export function createLibraryPush(
  dependencies: LibraryDependencies,
  delivery: LibraryDelivery,
  { pullAtOnce, retryLater }: Pick<LibraryPull, 'pullAtOnce' | 'retryLater'>,
) {
  const { lists, queues, snapshots, sync, clock, accountProfileId } = dependencies;
  const underWay = new Set<Promise<void>>();
  let endWait: Unsubscribe = () => {};

  function applyReply(profileId: string, reply: LibraryPushReply | null): void {
    const { renamed, staleRewrites } = reply ?? {};
    if (!renamed?.length) return;
    lists.change(profileId, ({ library }) => ({ library: applyLibraryRenames(library, renamed, staleRewrites) }));
    if (staleRewrites?.length && profileId === accountProfileId()) pullAtOnce();
  }

  async function send(profileId: string): Promise<void> {
    const edited = Object.keys(queues.edits.read(profileId));
    if (edited.length === 0) return;
    const titles = queues.editedTitles(profileId, lists.of(profileId).library);
    const left = new Set<string>();
    for (const { imdbId, updatedAt } of titles) if (queues.isHeldBack(profileId, imdbId, updatedAt)) left.add(imdbId);
    const sent = titles.filter(({ imdbId }) => !left.has(imdbId));
    const undone = sent.filter((row) => delivery.mayBeUndone(profileId, row));
    const reply = await sync.pushLibrary(sent, profileId);
    for (const imdbId of reply?.refused ?? []) {
      queues.noteRefusal(profileId, imdbId, sent.find((row) => row.imdbId === imdbId)?.updatedAt);
      left.add(imdbId);
    }
    for (const { imdbId } of undone) left.add(imdbId);
    const sentTimes = new Map(sent.map((row) => [row.imdbId, row.updatedAt]));
    const times = new Map(lists.of(profileId).library.map((row) => [row.imdbId, row.updatedAt]));
    // Titles that were changed during the request have to be sent again.
    const isSuperseded = (imdbId: string) => times.has(imdbId) && times.get(imdbId) !== sentTimes.get(imdbId);
    const accepted = edited.filter((imdbId) => !left.has(imdbId));
    queues.settleEdits(profileId, new Set(accepted.filter((imdbId) => !isSuperseded(imdbId))));
    if (accepted.some(isSuperseded)) retryLater();
    applyReply(profileId, reply);
  }

  /** Rejects if the backend can't be reached. The edits then stay queued. */
  function pushLibrary(profileId: string): Promise<void> {
    const sending = send(profileId).finally(() => underWay.delete(sending));
    underWay.add(sending);
    return sending;
  }

  async function pushLocalChanges(): Promise<void> {
    endWait();
    const profileId = accountProfileId();
    if (!profileId) return;
    try {
      // Some backends replace whole titles, so outdated ones must not be sent. If a snapshot is needed, `pull` fetches
      // it first and then sends the edits.
      if (!snapshots.isNeeded(profileId) || snapshots.isMissed(profileId)) await pushLibrary(profileId);
    } catch (error) {
      console.warn('[Library] Push library failed:', errorSummary(error));
      retryLater();
    }
    const { failure } = await delivery.deliverSaves(profileId);
    if (failure) console.warn('[Library] Push history failed:', errorSummary(failure));
  }

  return {
    pushLibrary,
    /** Sends all edits. Resolves when every request has ended, even if some failed. */
    async flush(profileId: string): Promise<void> {
      pushLibrary(profileId).catch(() => {});
      await Promise.allSettled(underWay);
    },
    pushLocalChanges,
    /** `changed` names the edited marks. The title's other fields are always sent. */
    schedule(imdbId: string, changed: ChangedMarks): void {
      const profileId = accountProfileId();
      if (!profileId) return;
      queues.noteEdits(profileId, { [imdbId]: changed });
      endWait();
      endWait = clock.after(SYNC_DEBOUNCE_MS, () => void pushLocalChanges());
    },
    cancel: () => endWait(),
  };
}

export type LibraryPush = ReturnType<typeof createLibraryPush>;
