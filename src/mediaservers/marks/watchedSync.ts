import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { ActiveMediaServers } from '#/core/servers/activeMediaServers';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { type KeyValueStorage, storage } from '#/core/storage';
import type { MarkedTitle } from '#/library/libraryEvents';
import type { MediaServerClient } from '../client/mediaServerClient';
import { statusOf } from '../client/mediaServerError';
import { matchOnServer } from '../play/titleMatching';
import { progressEvents } from '../progressEvents';
import { type MediaServerRegistry, mediaServerRegistry } from '../registry/mediaServerRegistry';
import { parseServerDate } from '../rules/serverItems';
import type { MediaServerStatus } from '../rules/serverStatus';
import { dequeueWatch, enqueueWatch, readWatchQueue, type WatchQueueItem, watchQueueItemKey } from './watchQueue';

interface WatchedSyncServices {
  storage: KeyValueStorage;
  clientFor: MediaServerRegistry['clientFor'];
  matchOnServer: typeof matchOnServer;
  now(): number;
}

type Outcome = 'done' | 'serverAway' | 'markFailed';

/** The title may have been played on the server since an older mark. Covers differences between the two clocks. */
const OLD_MARK_MS = 5 * 60_000;

const OUTCOMES: Partial<Record<MediaServerStatus, Outcome>> = {
  // 'done' removes the mark from the queue, since a retry would fail too.
  NOT_FOUND: 'done',
  FORBIDDEN: 'done',
  AUTH_REQUIRED: 'done',
  OFFLINE: 'serverAway',
  STARTING: 'serverAway',
};

/**
 * Sends watched marks to the servers. Marks are first stored in the queue of the profile that set them, so that they
 * survive a reload. A server gets its marks one after the other, so that the last mark of a title wins.
 */
export function createWatchedSync({ storage, clientFor, matchOnServer, now }: WatchedSyncServices) {
  /** Transfers in progress, keyed by profile and server. */
  const flushes = new Map<string, Promise<void>>();
  const keyOf = (profileId: string | null) => `media_server_watch_queue_v1_${profileId || 'guest'}`;
  const read = (profileId: string | null) => readWatchQueue(storage.getJSON(keyOf(profileId)));

  async function isOutdated(client: MediaServerClient, itemId: string, { at }: WatchQueueItem): Promise<boolean> {
    if (now() - at < OLD_MARK_MS) return false;
    return parseServerDate((await client.item(itemId))?.UserData?.LastPlayedDate) > at;
  }

  /** Returns 'done' too if the profile isn't signed in, or if the server doesn't have the title. */
  async function send(profileId: string | null, entry: MediaServerEntry, item: WatchQueueItem): Promise<Outcome> {
    try {
      const client = await clientFor(profileId, entry);
      const itemId = client && (await matchOnServer(client, entry.id, item.target));
      if (itemId && !(await isOutdated(client, itemId, item))) await client.setPlayed(itemId, item.played, item.at);
      return 'done';
    } catch (error) {
      sessionBreadcrumbs.mediaServer(`media_server:watched_queued:${statusOf(error)}`);
      return OUTCOMES[statusOf(error)] ?? 'markFailed';
    }
  }

  async function sendAll(profileId: string | null, entry: MediaServerEntry): Promise<void> {
    // Marks that have failed are skipped, so that they don't block the others.
    const failed = new Set<string>();
    let hasSent = false;
    const next = () =>
      read(profileId).find((item) => item.entryId === entry.id && !failed.has(watchQueueItemKey(item)));
    for (let item = next(); item; item = next()) {
      const outcome = await send(profileId, entry, item);
      if (outcome === 'serverAway') return;
      hasSent ||= outcome === 'done';
      if (outcome === 'markFailed') failed.add(watchQueueItemKey(item));
      const sent = item;
      const queue = read(profileId);
      // If the user has changed the mark meanwhile, the new one stays in the queue.
      const isSame = queue.some(
        (other) => watchQueueItemKey(other) === watchQueueItemKey(sent) && other.played === sent.played,
      );
      if (outcome === 'done' && isSame) storage.setJSON(keyOf(profileId), dequeueWatch(queue, sent));
    }
    if (hasSent) progressEvents.emit(entry.id);
  }

  /** Sends a server's queued marks until it stops responding. Never throws. */
  function flushWatchQueue(profileId: string | null, entry: MediaServerEntry): Promise<void> {
    const key = `${profileId}|${entry.id}`;
    const flush = flushes.get(key) ?? sendAll(profileId, entry).finally(() => flushes.delete(key));
    flushes.set(key, flush);
    return flush;
  }

  async function syncWatchedToServers(
    servers: ActiveMediaServers,
    target: MarkedTitle,
    played: boolean,
  ): Promise<void> {
    const { profileId, entries } = servers;
    const marks = entries.map(({ id }) => ({ entryId: id, target, played, at: now() }));
    storage.setJSON(keyOf(profileId), marks.reduce(enqueueWatch, read(profileId)));
    await Promise.all(entries.map((entry) => flushWatchQueue(profileId, entry)));
  }

  return { syncWatchedToServers, flushWatchQueue };
}

export const watchedSync = createWatchedSync({
  storage,
  clientFor: mediaServerRegistry.clientFor,
  matchOnServer,
  now: Date.now,
});
