import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { ActiveMediaServers } from '#/core/servers/activeMediaServers';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { type KeyValueStorage, storage } from '#/core/storage';
import type { MarkedTitle } from '#/library/libraryEvents';
import { statusOf } from '../client/mediaServerError';
import { matchOnServer } from '../play/titleMatching';
import { progressNotices } from '../progressNotices';
import { type MediaServerRegistry, mediaServerRegistry } from '../registry/mediaServerRegistry';
import type { MediaServerStatus } from '../rules/serverStatus';
import { dequeueWatch, enqueueWatch, readWatchQueue, type WatchQueueItem, watchKey } from './watchQueue';

interface WatchedSyncServices {
  storage: KeyValueStorage;
  clientFor: MediaServerRegistry['clientFor'];
  matchOnServer: typeof matchOnServer;
  now(): number;
}

type Outcome = 'done' | 'serverAway' | 'markFailed';

const OUTCOMES: Partial<Record<MediaServerStatus, Outcome>> = {
  // Asking again would not change these three.
  NOT_FOUND: 'done',
  FORBIDDEN: 'done',
  AUTH_REQUIRED: 'done',
  OFFLINE: 'serverAway',
  STARTING: 'serverAway',
};

/**
 * Brings watched marks to the servers. A mark is written into the queue of the profile that made it before it is sent, so
 * it outlasts the page. A server gets its marks one after another, so the last word on a title is the last that it hears.
 */
export function createWatchedSync({ storage, clientFor, matchOnServer, now }: WatchedSyncServices) {
  /** By profile and entry. */
  const flushes = new Map<string, Promise<void>>();
  const keyOf = (profileId: string | null) => `media_server_watch_queue_v1_${profileId || 'guest'}`;
  const read = (profileId: string | null) => readWatchQueue(storage.getJSON(keyOf(profileId)));

  /** Without a sign-in, or a title to mark, there is nothing left to do. */
  async function send(profileId: string | null, entry: MediaServerEntry, item: WatchQueueItem): Promise<Outcome> {
    try {
      const client = await clientFor(profileId, entry);
      const itemId = client && (await matchOnServer(client, entry.id, item.target));
      if (itemId) await client.setPlayed(itemId, item.played, item.at);
      return 'done';
    } catch (error) {
      sessionBreadcrumbs.mediaServer(`media_server:watched_queued:${statusOf(error)}`);
      return OUTCOMES[statusOf(error)] ?? 'markFailed';
    }
  }

  async function sendAll(profileId: string | null, entry: MediaServerEntry): Promise<void> {
    // One mark that keeps failing must not hold up the others.
    const failed = new Set<string>();
    let hasSent = false;
    const next = () => read(profileId).find((item) => item.entryId === entry.id && !failed.has(watchKey(item)));
    for (let item = next(); item; item = next()) {
      const outcome = await send(profileId, entry, item);
      if (outcome === 'serverAway') return;
      hasSent ||= outcome === 'done';
      if (outcome === 'markFailed') failed.add(watchKey(item));
      const sent = item;
      const queue = read(profileId);
      // One that was marked the other way meanwhile is still to be sent.
      const isSame = queue.some((other) => watchKey(other) === watchKey(sent) && other.played === sent.played);
      if (outcome === 'done' && isSame) storage.setJSON(keyOf(profileId), dequeueWatch(queue, sent));
    }
    if (hasSent) progressNotices.emit(entry.id);
  }

  /** Sends what waits for one server, for as long as it answers. Never fails itself. */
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
