/*
 * Checks how the sync engine passes a backend's changes to its subscribers and when it moves the
 * stored revision cursor. createWorld gives it memory storage, simulated time and a fake API that
 * serves the pages and the snapshot a test has set. Most tests call pullRevisions or bootstrap and
 * compare the requests in asked, the emitted events and the cursor; the last one goes through the
 * socket. Pages and delays have to be set before the call that uses them.
 */
import { expect, test } from 'vitest';
import { wait } from '#/core/clock';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createSyncEngine, type HandoffNotice } from './syncEngine';
import type { SyncEvent, SyncRevision } from './syncRecords';
import type { SocketListeners } from './syncSocket';

const NOTHING = { library: [], history: [] };
/**
 * Ends in the id of the profile that createWorld starts with, so cursor() still reads anna's value
 * after switchProfile.
 */
const CURSOR = 'kinzo.sync.revisionCursor.anna';

/** An engine with a fake backend, whose responses the test sets. */
function createWorld(cursor?: string) {
  const time = createSimulatedTime(0);
  const storage = createStorage(createMemoryStore());
  storage.setItem('kinzo.sync.deviceId', 'phone');
  if (cursor) storage.setItem(CURSOR, cursor);
  const asked: string[] = [];
  const sent: string[] = [];
  const notices: HandoffNotice[] = [];
  let listeners: SocketListeners = {};
  let pages: object[] = [];
  let snapshot: object = { data: NOTHING, serverTime: '2026-03-01T12:00:00.000Z', highWaterRevision: 50 };
  let responseDelayMs = 0;
  let profileId = 'anna';
  const api = {
    async get(path: string, { params = {} }: { params?: Record<string, unknown> } = {}) {
      // Cuts off "/sync/", so a request after revision 1 is noted as "revisions 1", and one
      // without afterRevision as "snapshot". It is noted before the delay, so asked also shows
      // requests still under way.
      asked.push(`${path.slice(6)} ${params.afterRevision ?? ''}`.trim());
      if (responseDelayMs > 0) await wait(time.clock, responseDelayMs);
      if (path === '/sync/snapshot') return { headers: {}, data: snapshot };
      const page = path === '/sync/revisions' ? pages.shift() : undefined;
      // Once the set pages run out, an empty page repeats the cursor it was asked with and ends
      // the run.
      const nothing = { data: [], nextRevision: Number(params.afterRevision), hasMore: false };
      return { headers: {}, data: page ?? nothing };
    },
  };
  const engine = createSyncEngine({
    api: api as never,
    storage,
    clock: time.clock,
    openSocket(_auth, given) {
      listeners = given;
      return { isConnected: () => true, send: (event) => void sent.push(event), close: () => {} };
    },
    getToken: async () => 'token',
    noteConnected: () => {},
    getUserId: () => 'user',
    getProfileId: () => profileId,
    emitHandoff: (notice) => void notices.push(notice),
  });
  const events: SyncEvent[] = [];
  engine.subscribe((event) => void events.push(event));
  return {
    engine,
    time,
    asked,
    sent,
    events,
    notices,
    receive: (event: string, payload?: unknown) => listeners[event]?.(payload),
    respond: (...next: object[]) => {
      pages = next;
    },
    respondSnapshot: (next: object) => {
      snapshot = next;
    },
    delay: (ms: number) => {
      responseDelayMs = ms;
    },
    cursor: () => storage.getItem(CURSOR),
    switchProfile: (id: string) => {
      profileId = id;
    },
  };
}

/**
 * The id joins kind and number, as in library4. The overrides in more come last, so they win over
 * the defaults.
 */
const change = (revision: number, resource: string, more: Partial<SyncRevision> = {}): SyncRevision => ({
  revision,
  resource,
  resourceId: `${resource}${revision}`,
  operation: 'upsert',
  data: { revision },
  ...more,
});
const page = (nextRevision: number, data: SyncRevision[], hasMore = false) => ({ data, nextRevision, hasMore });

// Settings changes 2 and 5 come down to the last one, while both addon changes count as deletions:
// 3 by its operation, 6 by its null data. Library and history changes share one event.
test('a page of revisions emits one account event for each kind, and one for each deletion', async () => {
  const { engine, events, respond } = createWorld('1');
  respond(
    page(8, [
      change(2, 'settings'),
      change(3, 'addon', { operation: 'delete' }),
      change(4, 'library'),
      change(5, 'settings'),
      change(6, 'addon', { data: null }),
      change(7, 'unconfirmed-of'),
      change(8, 'history'),
    ]),
  );
  await engine.pullRevisions();
  expect(events.map(({ resource, data }) => [resource, data])).toEqual([
    ['revisions', { changes: [change(4, 'library'), change(8, 'history')] }],
    ['settings', { revision: 5 }],
    ['addons', { id: 'addon3', deleted: true }],
    ['addons', { id: 'addon6', deleted: true }],
  ]);
});

test('a page that was not applied is fetched again', async () => {
  const { engine, asked, respond, cursor } = createWorld('1');
  let isBroken = true;
  const pages = [page(2, [change(2, 'library')], true), page(3, [change(3, 'library')])];
  // The cursor still reads 1 while the first page's event goes out, so only the second page's
  // event throws. If its cursor were stored before the subscribers had finished, revision 3 would
  // be lost.
  engine.subscribe(() => {
    if (isBroken && cursor() === '2') throw new Error('broken');
  });
  respond(...pages);
  await expect(engine.pullRevisions()).rejects.toThrow('broken');
  expect(cursor()).toBe('2');
  isBroken = false;
  respond(pages[1]!);
  await engine.pullRevisions();
  expect([cursor(), asked]).toEqual(['3', ['revisions 1', 'revisions 2', 'revisions 2']]);
});

// The snapshot's highWaterRevision, 50, becomes the cursor in each case. In the last one, page 2
// has already been applied when the backend demands a snapshot, so the snapshot's event is not the
// first.
test.each([
  ['has no cursor', undefined, [], ['snapshot']],
  ['has an invalid cursor', 'x', [], ['snapshot']],
  ['receives no next cursor', '1', [{ data: [change(2, 'library')], hasMore: true }], ['revisions 1', 'snapshot']],
  [
    'has a cursor that is too old',
    '1',
    [page(2, [change(2, 'library')], true), { code: 'full_snapshot_required' }],
    ['revisions 1', 'revisions 2', 'snapshot'],
  ],
])('a device that %s fetches a snapshot', async (_, start, pages, expected) => {
  const { engine, asked, respond, events, cursor } = createWorld(start);
  respond(...pages);
  await engine.pullRevisions();
  expect([asked, events.at(-1)?.data, cursor()]).toEqual([expected, NOTHING, '50']);
});

// Taken for an empty account, such a response could pass for the deletion of all records. So no
// event goes out and the cursor stays at 1, even where a highWaterRevision of 51 came along.
test.each<[string, object]>([
  ['nothing', {}],
  ['a record without lists', { data: {}, highWaterRevision: 51 }],
  ["a proxy's response", { success: false, error: 'login' }],
])('%s in place of the records is rejected', async (_, result) => {
  const { engine, events, cursor, ...account } = createWorld('1');
  account.respond(result);
  account.respondSnapshot(result);
  await expect(engine.pullRevisions()).rejects.toThrow('The account answered without');
  await expect(engine.bootstrap()).rejects.toThrow('The account answered without');
  expect([events, cursor()]).toEqual([[], '1']);
});

test('a request fetches at most twenty pages, and calls made meanwhile share the next one', async () => {
  const { engine, asked, respond } = createWorld('0');
  respond(...Array.from({ length: 21 }, (_, at) => page(at + 1, [change(at + 1, 'library')], true)));
  await engine.pullRevisions();
  expect(asked).toHaveLength(20);
  const first = engine.pullRevisions();
  await null;
  // The first call gets page 21, whose hasMore makes it ask after 21 as well. The other two calls
  // add a single request between them, hence three in all.
  await Promise.all([first, engine.pullRevisions(), engine.pullRevisions()]);
  expect(asked.slice(20)).toEqual(['revisions 20', 'revisions 21', 'revisions 21']);
});

test('revisions wait for a slow snapshot, and no event follows the disconnect', async () => {
  const { engine, asked, events, time, delay } = createWorld('1');
  delay(1000);
  void engine.bootstrap();
  await time.pass(10);
  void engine.pullRevisions();
  await time.pass(900);
  // At 910 ms the snapshot, due at 1000, is still awaited. The revisions request then starts from
  // 50, the cursor that the snapshot brought, and its empty page emits nothing.
  expect(asked).toEqual(['snapshot']);
  await time.pass(1200);
  expect([asked, events.length]).toEqual([['snapshot', 'revisions 50'], 1]);
  void engine.bootstrap();
  await time.pass(10);
  engine.disconnect();
  await time.pass(2000);
  expect(events).toHaveLength(1);
});

test('revisions that arrive after a change of profile are dropped', async () => {
  const { engine, events, time, delay, respond, cursor, switchProfile } = createWorld('1');
  delay(1000);
  respond(page(3, [change(2, 'library'), change(3, 'addon')]));
  void engine.pullRevisions();
  await time.pass(10);
  switchProfile('ben');
  await time.pass(2000);
  // Anna's cursor has to stay at 1 as well, or the dropped changes would not be fetched again for
  // her.
  expect([events, cursor()]).toEqual([[], '1']);
});

test("the socket emits other devices' changes, and revisions are polled while it is connected", async () => {
  const { engine, time, sent, events, notices, receive, asked } = createWorld('1');
  engine.connect();
  // Lets the token's promise resolve, so that the socket is open and receive reaches the engine's
  // listeners.
  await time.pass(0);
  receive('connect');
  // The engine's own device id is phone, so this echo is dropped. An event without a sender, as
  // below, is still emitted.
  receive('sync:event', { resource: 'library', senderDeviceId: 'phone' });
  receive('sync:event', { resource: 'library', senderDeviceId: 'tablet' });
  receive('sync:event', { resource: 'history' });
  receive('media_server_signin_request', { requestId: 'r' });
  receive('media_server_signin_update', { requestId: 7, status: 'x' });
  expect(events.map(({ resource }) => resource)).toEqual(['library', 'history']);
  expect(notices).toEqual([{ kind: 'request', requestId: 'r' }]);
  await time.pass(60_000);
  expect([asked, sent]).toEqual([
    ['revisions 1', 'revisions 1'],
    ['keepalive', 'keepalive'],
  ]);
  engine.disconnect();
  await time.pass(60_000);
  expect(asked).toHaveLength(2);
});
