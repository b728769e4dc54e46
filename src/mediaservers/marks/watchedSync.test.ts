import { expect, test } from 'vitest';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { deferred } from '../../../tests/support/fakeBackend';
import type { MediaServerClient } from '../client/mediaServerClient';
import { MediaServerError } from '../client/mediaServerError';
import type { ServerItem } from '../rules/serverItems';
import type { MediaServerStatus } from '../rules/serverStatus';
import { createWatchedSync } from './watchedSync';
import { readWatchQueue } from './watchQueue';

const ENTRY = { id: 'e' } as MediaServerEntry;

function setUp() {
  const storage = createStorage(createMemoryStore());
  const received: string[] = [];
  const world = {
    now: 0,
    played: {} as Record<string, ServerItem['UserData']>,
    failure: async (_itemId: string): Promise<MediaServerStatus | undefined> => undefined,
  };
  async function setPlayed(itemId: string, played: boolean, at: number) {
    const status = await world.failure(itemId);
    if (status) throw new MediaServerError(status);
    received.push(`${itemId} ${played} ${at}`);
  }
  const sync = createWatchedSync({
    storage,
    clientFor: async () =>
      ({ setPlayed, item: async (Id) => ({ Id, UserData: world.played[Id] }) }) as MediaServerClient,
    matchOnServer: async (_client, _entryId, { imdbId }) => imdbId,
    now: () => world.now,
  });
  return {
    world,
    received,
    mark(imdbId: string, played = true) {
      world.now += 1;
      return sync.syncWatchedToServers({ profileId: 'p', entries: [ENTRY] }, { imdbId, type: 'movie' }, played);
    },
    flush: (profileId = 'p') => sync.flushWatchQueue(profileId, ENTRY),
    waiting: () => readWatchQueue(storage.getJSON('media_server_watch_queue_v1_p')).map(({ target }) => target.imdbId),
  };
}

test('marks are queued by profile while the server is offline, and sent with their last state and time', async () => {
  const { world, received, mark, flush, waiting } = setUp();
  world.failure = async () => 'OFFLINE';
  await mark('a');
  await mark('b');
  await mark('a', false);
  world.failure = async () => undefined;
  await flush('other');
  expect(received).toEqual([]);
  await flush();
  expect([received, waiting()]).toEqual([['b true 2', 'a false 3'], []]);
});

test('a mark that has waited is dropped if the title was played on the server since', async () => {
  const { world, received, mark, flush, waiting } = setUp();
  world.failure = async () => 'OFFLINE';
  for (const id of 'abc') await mark(id);
  world.failure = async () => undefined;
  world.now = 3_600_000;
  world.played = { a: { LastPlayedDate: '1970-01-01T00:30:00Z' }, b: { LastPlayedDate: '1969-12-31T20:00:00Z' } };
  await flush();
  expect([received, waiting()]).toEqual([['b true 2', 'c true 3'], []]);
});

test('a mark that is removed while it is being sent ends up removed', async () => {
  const { world, received, mark } = setUp();
  const slow = deferred<undefined>();
  world.failure = () => slow.promise;
  const both = Promise.all([mark('a'), mark('a', false)]);
  slow.resolve(undefined);
  await both;
  expect(received).toEqual(['a true 1', 'a false 2']);
});

test('a refused mark is dropped, and a failed one stays queued without blocking the others', async () => {
  const { world, received, mark, waiting } = setUp();
  world.failure = async (itemId) => (({ a: 'FORBIDDEN', b: 'ERROR' }) as const)[itemId as 'a' | 'b'];
  for (const id of 'abc') await mark(id);
  expect([received, waiting()]).toEqual([['c true 3'], ['b']]);
});

test('above 200 queued marks, the oldest are dropped', async () => {
  const { world, mark, waiting } = setUp();
  world.failure = async () => 'OFFLINE';
  await Promise.all(Array.from({ length: 201 }, (_, index) => mark(`tt${index}`)));
  expect([waiting().length, waiting()[0]]).toEqual([200, 'tt1']);
});
