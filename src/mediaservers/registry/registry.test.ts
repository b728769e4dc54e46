import { expect, onTestFinished, test, vi } from 'vitest';
import { readAlternates, writeAlternates } from '#/core/servers/learnedAddresses';
import { createMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { settingsFrom } from '#/core/settings/profileSettings';
import { createStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { createFakeBackend, deferred, type FakeResponse, offline } from '../../../tests/support/fakeBackend';
import { DIRECT_PLAY_PROFILE } from '../client/deviceProfile';
import { createMediaServerRegistry } from './mediaServerRegistry';
import { createServerLinks, TooManyServersError } from './serverLinks';

const ENTRY: MediaServerEntry = {
  id: 'e',
  type: 'jellyfin',
  name: 'N',
  address: 'http://home',
  serverId: 'mine',
  userName: 'A',
};
const secretOf = (token: string) => ({ token, userId: 'u', deviceId: 'd' });

/** `hosts` maps host names to server ids. All servers but "mine" refuse every token. */
async function setUp(hosts: Record<string, string>) {
  const storage = createStorage(createMemoryStore());
  const tokensSentTo: string[] = [];
  const response = {} as FakeResponse | Promise<FakeResponse>;
  const world = { hosts, isStarting: false, now: 0, response, respondsAfterMs: 0, isSlowLine: false };
  const registry = createMediaServerRegistry({
    secrets: createMediaServerSecrets(createMemorySecureStore(), storage),
    storage,
    http(request) {
      const { host } = new URL(request.url);
      const Id = world.hosts[host];
      if (JSON.stringify(request.headers).includes('Token')) tokensSentTo.push(host);
      const user = () => {
        if (world.isSlowLine) request.onProgress?.();
        return Id === 'mine' ? world.response : { status: 401 };
      };
      const info = () => ({ body: world.isStarting ? { id: Id } : { Id } });
      const server = createFakeBackend({ 'GET /System/Info/Public': info, 'GET /Users/u': user });
      const isInTime = (request.timeoutMs ?? 0) >= world.respondsAfterMs;
      return Id && isInTime ? server.http(request) : Promise.reject(offline());
    },
    now: () => world.now,
    capabilities: async () => ({ profile: DIRECT_PLAY_PROFILE, dolbyVision: false }),
    breadcrumb() {},
  });
  await registry.setMediaServerSecret('p', 'e', secretOf('first'));
  const probe = (entry = ENTRY) => registry.probeMediaServer('p', entry);
  const signIn = () => registry.store.getState().signIns['p|e'];
  return { registry, storage, world, tokensSentTo, probe, signIn };
}

test.each([ENTRY, { ...ENTRY, awayAddress: 'http://away' }])(
  'a different server at the home address gets no token',
  async (entry) => {
    const { probe, tokensSentTo, signIn } = await setUp({ home: 'other' });
    expect([await probe(entry), tokensSentTo, signIn()]).toEqual(['OFFLINE', [], 'signedIn']);
  },
);

test('a different server at the same address can not end the sign-in, and the next address is tried', async () => {
  const { probe, world, tokensSentTo, signIn, storage } = await setUp({ home: 'mine', learned: 'mine' });
  writeAlternates(storage, 'e', ['http://learned']);
  await probe();
  world.hosts.home = 'other';
  expect([await probe(), signIn(), await probe(), await probe()]).toEqual(['OFFLINE', 'signedIn', 'ONLINE', 'ONLINE']);
  expect(tokensSentTo).toEqual(['home', 'home', 'learned', 'learned']);
});

test('away from home, a slow server is found too', async () => {
  const { probe, world, tokensSentTo } = await setUp({ away: 'mine' });
  world.respondsAfterMs = 3000;
  expect([await probe({ ...ENTRY, awayAddress: 'http://away' }), tokensSentTo]).toEqual(['ONLINE', ['away']]);
});

test('at home, a server that wakes up is soon used through its home address', async () => {
  const hosts = {
    home: '',
    get away() {
      hosts.home = 'mine';
      return 'mine';
    },
  };
  const { probe, tokensSentTo } = await setUp(hosts);
  const entry = { ...ENTRY, awayAddress: 'http://away' };
  expect([await probe(entry), await probe(entry), tokensSentTo]).toEqual(['ONLINE', 'ONLINE', ['away', 'home']]);
});

test.each([
  ['the disks wake up', false, { home: 'mine' }, 'ONLINE'],
  ['the response arrives slowly', true, {}, 'ONLINE'],
  ['the server was switched off', false, {}, 'OFFLINE'],
])('a request that takes 15 seconds: %s', async (_case, isSlowLine, hosts, status) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { probe, world } = await setUp({ home: 'mine' });
  await probe();
  const response = deferred<FakeResponse>();
  Object.assign(world, { response: response.promise, isSlowLine });
  const probed = probe();
  await vi.advanceTimersByTimeAsync(1000);
  Object.assign(world, { hosts });
  await vi.advanceTimersByTimeAsync(14_000);
  response.resolve({});
  expect(await probed).toBe(status);
});

test('a server that is starting is not offline, and one with an error is not online', async () => {
  const { registry, probe, world } = await setUp({ home: 'mine' });
  Object.assign(world, { isStarting: true, response: { status: 503 } });
  expect(await probe()).toBe('STARTING');
  world.response = { status: 404 };
  await probe();
  expect(registry.store.getState().statuses).toEqual({ e: 'NOT_FOUND' });
});

test('a 401 ends the sign-in that it belongs to, and no later one', async () => {
  const { registry, probe, world, signIn, tokensSentTo } = await setUp({ home: 'mine' });
  const slow = deferred<FakeResponse>();
  world.response = slow.promise;
  const old = probe();
  await expect.poll(() => tokensSentTo).toHaveLength(1);
  await registry.setMediaServerSecret('p', 'e', secretOf('second'));
  slow.resolve({ status: 401 });
  expect([await old, signIn()]).toEqual(['AUTH_REQUIRED', 'signedIn']);
  expect([await probe(), signIn(), await registry.clientFor('p', ENTRY)]).toEqual(['AUTH_REQUIRED', 'rejected', null]);
});

test('a server that responds is announced every ten seconds at most, and at once when it is back online', async () => {
  const { registry, probe, world } = await setUp({ home: 'mine' });
  const times: number[] = [];
  registry.subscribeServerOnline(() => times.push(world.now));
  // The last time is after the clock was set back.
  for (const now of [0, 5000, 11_000, 12_000, 13_000, 1000]) {
    Object.assign(world, { now, hosts: now === 12_000 ? {} : { home: 'mine' } });
    await probe();
  }
  expect(times).toEqual([0, 11_000, 13_000, 1000]);
});

async function setUpLinks() {
  const { registry, storage } = await setUp({});
  const state = { settings: settingsFrom({}), profileId: 'p', onLearn: (): unknown => null };
  const links = createServerLinks({
    registry,
    storage,
    settings: () => ({ settings: state.settings, updateSettings: (patch) => Object.assign(state.settings, patch) }),
    profileId: () => state.profileId,
    async learnAddresses({ id }) {
      writeAlternates(storage, id, ['http://learned']);
      await state.onLearn();
      return { away: 'https://away' };
    },
  });
  const leftOf = async (id: string) => [await registry.getMediaServerSecret('p', id), readAlternates(storage, id)];
  return { links, state, leftOf };
}

test('a new server has hidden library rows, and unlinking removes all its data, even while it is offline', async () => {
  const { links, state, leftOf } = await setUpLinks();
  await links.saveLink(ENTRY, secretOf('t'));
  links.updateEntry('e', { enabled: true, hiddenViews: [] });
  expect(state.settings.mediaServers).toEqual([{ ...ENTRY, awayAddress: 'https://away' }]);
  await links.saveLink(ENTRY, secretOf('again'));
  expect(state.settings.hiddenHomeRows).toEqual(['mediaserver:e:movies', 'mediaserver:e:shows']);
  await links.unlink('e');
  expect([state.settings.mediaServers, state.settings.hiddenHomeRows, await leftOf('e')]).toEqual([[], [], [null, []]]);
});

test('a sign-in to a server with two addresses does not wait for `learnAddresses`', async () => {
  const { links, state } = await setUpLinks();
  const entry = { ...ENTRY, awayAddress: 'https://own' };
  state.onLearn = () => new Promise(() => {});
  void links.saveLink(entry, secretOf('t'));
  await expect.poll(() => state.settings.mediaServers).toEqual([entry]);
});

test('no server is linked as the ninth one, or after the user has left the profile', async () => {
  const { links, state, leftOf } = await setUpLinks();
  state.settings.mediaServers = [...'12345678'].map((id) => ({ ...ENTRY, id }));
  await expect(links.saveLink(ENTRY, secretOf('t'))).rejects.toThrow(TooManyServersError);
  expect(await leftOf('e')).toEqual([null, []]);
  state.settings.mediaServers = [];
  state.onLearn = () => Object.assign(state, { profileId: 'other' });
  await links.saveLink(ENTRY, secretOf('t'));
  expect([state.settings.mediaServers, await leftOf('e')]).toEqual([[], [null, []]]);
});
