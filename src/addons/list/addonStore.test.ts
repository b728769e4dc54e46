import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearUserScopedStorage } from '#/core/session/userScopedKeys';
import { createStorage } from '#/core/storage';
import type { AddonSyncEvent } from '#/core/syncBuses';
import { createMemoryStore } from '#/platform/storage/store';
import { createListeners } from '#/platform/subscription';
import { createRandom } from '../../../tests/simulation/simulatedTime';
import { createTestBackendOnline } from '../../../tests/support/testBackendOnline';
import { createAddonService } from '../addonService';
import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { AddonRequestFailure } from '../protocol/addonHttp';
import { createAddonStore } from './addonStore';
import type { AddonsState } from './addonStoreTypes';
import { DEFAULT_ADDON_SEEDS } from './defaultAddonSeeds';

const anna = { id: 'anna', username: 'anna', email: 'anna@kinzo.test', emailVerified: true };
const ben = { ...anna, id: 'ben' };
const [cinemeta, subtitles] = DEFAULT_ADDON_SEEDS.map(({ id }) => id);
const addressOf = (id: string) => `https://${id}.test/manifest.json`;
const addon = (id: string, more: Partial<InstalledAddon> = {}): InstalledAddon => ({
  id,
  manifestUrl: addressOf(id),
  manifest: { id, name: id, version: '1' },
  enabled: true,
  sortOrder: 0,
  disabledCapabilities: [],
  ...more,
});
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

interface Start {
  user?: typeof anna | null;
  isGuest?: boolean;
  stored?: Record<string, unknown>;
  /** The account's data. */
  account?: { addons?: InstalledAddon[]; addonsSeededAt?: string | null; removedDefaultAddonIds?: string[] | null };
}

/** A store with a stored list. Its account and add-ons respond with a delay. */
function start({ user = anna, isGuest = false, stored = {}, account = {} }: Start = {}) {
  const storage = createStorage(createMemoryStore());
  for (const [key, value] of Object.entries(stored)) storage.setJSON(key, value);
  const changed = createListeners('test');
  const settingsChanged = createListeners('test');
  let listener: (event: AddonSyncEvent) => unknown = () => {};
  /** The account ignores lists that are older than this. */
  let newest = '';
  const world = {
    session: { user: user as typeof anna | null, isGuest },
    settings: { disabledAddonIds: [] as string[] },
    account: {
      addons: [] as InstalledAddon[],
      addonsSeededAt: null as string | null,
      removedDefaultAddonIds: null as string[] | null,
      ...account,
    },
    pushes: [] as string[][],
    pulls: [] as number[],
    latency: () => 100,
    isAccountAway: false,
    refusesPushes: false,
    manifests: {} as Record<string, AddonManifest>,
    changeElsewhere(addons: InstalledAddon[]) {
      world.account.addons = addons;
      newest = new Date().toISOString();
    },
  };
  const service = createAddonService({
    storage,
    async http(url) {
      await pause(world.latency());
      const id =
        DEFAULT_ADDON_SEEDS.find(({ manifestUrl }) => manifestUrl === url)?.id ?? new URL(url).hostname.slice(0, -5);
      if (id === 'dead') throw new AddonRequestFailure('timeout', undefined);
      return { data: world.manifests[id] ?? { id, name: id, version: '1' }, headers: {} };
    },
    getGeoCountry: async () => ({ country: null, countryAlpha2: null }),
    reportFailure: vi.fn(),
  });
  const network = createTestBackendOnline();
  const { store, connect } = createAddonStore({
    service,
    account: { getState: () => world.session, subscribe: changed.add },
    settings: { getState: () => ({ settings: world.settings }) as never, subscribe: settingsChanged.add },
    sync: {
      async pullAddons() {
        world.pulls.push(Date.now());
        // The backend reads the list halfway through the request.
        await pause(world.latency());
        if (world.isAccountAway) throw new Error('away');
        const result = { ...structuredClone(world.account), readAt: new Date().toISOString() };
        await pause(world.latency());
        return result;
      },
      async pushAddons(list, changedAt) {
        await pause(world.latency());
        if (world.isAccountAway || world.refusesPushes) throw new Error('away');
        if (changedAt < newest) return;
        newest = changedAt;
        world.account.addons = structuredClone(list) as InstalledAddon[];
        world.account.addonsSeededAt ??= changedAt;
        world.pushes.push(list.map(({ id }) => id!));
      },
    },
    subscribeAddonSync(added) {
      listener = added;
      return () => {};
    },
    ...network.services,
  });
  const ends = [network.connect(), connect()];
  const end = () => {
    for (const one of ends) one();
  };
  return {
    world,
    service,
    storage,
    end,
    state: store.getState,
    ids: () => store.getState().addons.map(({ id }) => id),
    storedIds: () => service.getInstalledAddons().map(({ id }) => id),
    network,
    emit: (event: AddonSyncEvent) => listener(event),
    signIn(next: typeof anna | null, asGuest = false, keepsGuestData = false) {
      clearUserScopedStorage(storage, keepsGuestData);
      world.session = { user: next, isGuest: asGuest };
      changed.emit();
    },
    switchOff(...disabledAddonIds: string[]) {
      world.settings = { disabledAddonIds };
      settingsChanged.emit();
    },
  };
}

const settle = () => vi.advanceTimersByTimeAsync(20_000);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const marker = { addonsDefaultsSeeded_v1_anna: 'x' };
test.each<[string, Start, shown: unknown[], pushed: unknown[][]]>([
  ['a new account gets the defaults', {}, [cinemeta, subtitles], [[cinemeta, subtitles]]],
  [
    'the account has a list',
    { account: { addons: [addon('a')] }, stored: { installedAddons: [addon('b')] } },
    ['a'],
    [],
  ],
  ['a guest brings a list along', { stored: { installedAddons: [addon('b')] } }, ['b'], [['b']]],
  [
    'the account was emptied on purpose',
    { account: { addonsSeededAt: 'x', removedDefaultAddonIds: [cinemeta!, subtitles!] } },
    [],
    [],
  ],
  [
    'the account lost a default',
    { account: { addons: [addon('a')], removedDefaultAddonIds: [cinemeta!] } },
    ['a', subtitles],
    [['a', subtitles]],
  ],
  [
    'an account without a list of removed defaults',
    { account: { addons: [addon('a')], removedDefaultAddonIds: null } },
    ['a'],
    [],
  ],
  ['seeded here before', { stored: marker, account: { removedDefaultAddonIds: null } }, [], []],
  [
    'an address twice',
    {
      account: {
        removedDefaultAddonIds: null,
        addons: [addon('a'), addon('b', { manifestUrl: 'HTTPS://A.test/manifest.json' })],
      },
    },
    ['a'],
    [['a']],
  ],
  ['a guest', { user: null, isGuest: true }, [cinemeta, subtitles], []],
  ['a guest who removed everything', { user: null, isGuest: true, stored: { installedAddons: [] } }, [], []],
])('at the start: %s', async (_, given, shown, pushed) => {
  const { state, ids, storedIds, world, end } = start(given);
  await settle();
  expect([ids(), storedIds(), world.pushes]).toEqual([shown, shown, pushed]);
  expect(state()).toMatchObject({ isLoading: false, pullFailed: false });
  end();
});

test('an edit during a sync is kept, on the device and in the account', async () => {
  const { state, ids, world, end } = start({ account: { addons: [addon('a'), addon('b')] } });
  await settle();
  void state().pullAddons();
  state().removeAddon('a');
  await vi.advanceTimersByTimeAsync(1000);
  expect(ids()).toEqual(['b']);
  await settle();
  world.latency = () => 3000;
  // This request is sent before the edit, but its response arrives after the edit was synced.
  void state().pullAddons();
  await vi.advanceTimersByTimeAsync(100);
  world.latency = () => 10;
  void state().installAddon(addressOf('c'));
  await settle();
  expect([ids(), world.account.addons.map(({ id }) => id)]).toEqual([
    ['b', 'c'],
    ['b', 'c'],
  ]);
  end();
});

test.each<[string, (state: AddonsState) => unknown, string[]]>([
  ['the defaults are restored', (state) => state.restoreDefaults(), ['a', 'b', cinemeta!, subtitles!]],
  ['an add-on is installed', (state) => state.installAddon(addressOf('c')), ['a', 'b', 'c']],
  ['an add-on of an earlier list is removed', (state) => state.removeAddon('a'), ['b']],
  ['an earlier list is put in order', (state) => state.reorderAddons(['b', 'gone', 'a']), ['b', 'a']],
])('before the first sync %s: the edit is applied to the account’s list', async (_, edit, expected) => {
  const account = { addons: [addon('a'), addon('b')], removedDefaultAddonIds: [cinemeta!, subtitles!] };
  const { state, ids, world, end } = start({ account, stored: { installedAddons: [addon('a')] } });
  world.isAccountAway = true;
  await settle();
  void edit(state());
  await settle();
  world.isAccountAway = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([ids(), world.account.addons.map(({ id }) => id)]).toEqual([expected, expected]);
  end();
});

test('an unsent edit is applied to the account’s new list at the next start', async () => {
  const account = { addons: [addon('a'), addon('b')] };
  const before = start({ account });
  await settle();
  before.state().removeAddon('a');
  before.end();
  const stored = Object.fromEntries(before.storage.getAllKeys().map((key) => [key, before.storage.getJSON(key)]));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(before.world.pushes).toEqual([]);

  const { ids, state, world, end } = start({ account: { addons: [addon('c'), addon('a')] }, stored });
  world.refusesPushes = true;
  await settle();
  expect([ids(), state().pullFailed]).toEqual([['c'], true]);
  world.refusesPushes = false;
  await settle();
  expect([ids(), state().pullFailed, world.pushes]).toEqual([['c'], false, [['c']]]);
  world.changeElsewhere([addon('a')]);
  void state().pullAddons();
  await settle();
  expect(ids()).toEqual(['a']);
  end();
});

test('edits that cancel each other out are sent, since a request with the first one may be pending', async () => {
  const { state, world, end } = start({ account: { addons: [addon('a')] } });
  await settle();
  for (const isOn of [false, true]) state().toggleAddon('a', isOn);
  await settle();
  expect(world.pushes).toEqual([['a']]);
  end();
});

test('pending requests of one account do not affect the next one', async () => {
  const { state, ids, world, signIn, emit, end } = start({ account: { addons: [addon('a')] } });
  await vi.advanceTimersByTimeAsync(150);
  const install = state()
    .installAddon(addressOf('late'))
    .catch((error) => error.name);
  state().toggleAddon('a', false);
  world.account.addons = [addon('of-ben')];
  signIn(ben);
  expect(ids()).toEqual([]);
  await settle();
  expect([await install, ids(), world.pushes]).toEqual(['AccountChangedError', ['of-ben'], []]);

  signIn(null);
  void emit({ type: 'changed' });
  await settle();
  expect([ids(), world.pulls.length]).toEqual([[], 2]);
  end();
});

test('an account with an unconfirmed email address is not synced', async () => {
  const user = { ...anna, emailVerified: false };
  const { ids, world, signIn, end } = start({ user, stored: { installedAddons: [addon('a')] } });
  await settle();
  expect([ids(), world.pulls]).toEqual([['a'], []]);
  signIn(anna);
  await settle();
  expect(world.pulls).toHaveLength(1);
  end();
});

test.each([
  ['the address is confirmed', { ...anna, emailVerified: false }],
  ['signing in, if it was confirmed on that device', null],
])(
  'a guest’s add-ons are added to the list that the new account has from another device, after %s',
  async (_, user) => {
    const installedAddons = [DEFAULT_ADDON_SEEDS[0]!, addon('a'), addon('b', { enabled: false })];
    const account = { addons: [addon('c')], addonsSeededAt: 'x' };
    const { state, world, signIn, end } = start({ user, isGuest: !user, account, stored: { installedAddons } });
    signIn(anna, false, true);
    await settle();
    const shown = state().addons.map(({ id, enabled }) => `${id} ${enabled}`);
    expect([shown, world.account.addons.map(({ id }) => id)]).toEqual([
      ['c true', 'a true', 'b false'],
      ['c', 'a', 'b'],
    ]);
    end();
  },
);

test('an update keeps the switches, and never reinstalls an add-on that was removed meanwhile', async () => {
  const { state, ids, world, end } = start({ account: { addons: [addon('a', { enabled: false }), addon('b')] } });
  await settle();
  world.manifests = { a: { id: 'a', name: 'A', version: '2', behaviorHints: { configurationRequired: true } } };
  const updates = ['a', 'b'].map((id) => state().updateAddon(addressOf(id)));
  state().removeAddon('b');
  await settle();
  const updated = { name: 'A', status: 'updated', from: '1', to: '2', reason: 'has to be set up' };
  expect(await Promise.all(updates)).toEqual([updated, undefined]);
  expect([ids(), state().addons[0]?.enabled, world.pushes]).toEqual([['a'], false, [['a']]]);
  end();
});

test('changes from another device are merged with unsent edits', async () => {
  const { state, ids, world, emit, end } = start({ account: { addons: [addon('a'), addon('b'), addon('c')] } });
  await settle();
  world.changeElsewhere([addon('b'), addon('c')]);
  void emit({ type: 'deleted', id: 'a' });
  await settle();
  expect([ids(), world.pushes]).toEqual([['b', 'c'], []]);
  state().toggleAddon('b', false);
  await vi.advanceTimersByTimeAsync(500);
  world.changeElsewhere([addon('d'), addon('b')]);
  void emit({ type: 'changed' });
  await settle();
  expect([ids(), state().addons[1]?.enabled, world.pushes]).toEqual([['d', 'b'], false, [['d', 'b']]]);
  world.changeElsewhere([]);
  void emit({ type: 'changed' });
  await settle();
  expect([ids(), world.pushes.length]).toEqual([[], 1]);
  end();
});

test('a reconfigured add-on keeps its new URL, though its manifest is the same', async () => {
  const { state, world, end } = start({ account: { addons: [addon('a')] } });
  await settle();
  const newAddress = 'https://a.test/new-key/manifest.json';
  const statuses: string[] = [];
  for (const url of [addressOf('a').replace('a.test', 'A.test'), newAddress]) {
    void state()
      .installAddonWithOutcome(url)
      .then(({ status }) => statuses.push(status));
    await settle();
  }
  expect(statuses).toEqual(['unchanged', 'updated']);
  void state().pullAddons();
  await settle();
  expect([state().addons[0]?.manifestUrl, world.account.addons[0]?.manifestUrl]).toEqual([newAddress, newAddress]);
  end();
});

test('a failed sync is retried until it succeeds', async () => {
  const { state, ids, world, network, end } = start({ stored: { installedAddons: [addon('b')] } });
  world.isAccountAway = true;
  await vi.advanceTimersByTimeAsync(100_000);
  expect([state().pullFailed, state().isLoading, ids()]).toEqual([true, false, ['b']]);
  network.backOnline();
  world.isAccountAway = false;
  world.account.addons = [addon('a')];
  await vi.advanceTimersByTimeAsync(1000);
  expect([state().pullFailed, ids()]).toEqual([false, ['a']]);
  end();
});

test('an unreadable manifest is fetched again, and an add-on removed meanwhile stays removed', async () => {
  const broken = { manifest: null as never };
  const { state, storedIds, service, world, end } = start({
    user: null,
    stored: { installedAddons: [addon('a', broken), addon('b', broken), addon('dead', broken), addon('c')] },
  });
  world.latency = () => 1000;
  state().removeAddon('a');
  await settle();
  expect(storedIds()).toEqual(['b', 'dead', 'c']);
  expect(service.getInstalledAddons().map(({ manifest }) => manifest.version)).toEqual(['1', undefined, '1']);
  end();
});

test('an update reports what changed, and an add-on with a new id keeps its position and switches', async () => {
  const { state, ids, world, end } = start({ account: { addons: [addon('a', { enabled: false }), addon('b')] } });
  await settle();
  const same = state().installAddonWithOutcome(addressOf('b'));
  await settle();
  expect(await same).toMatchObject({ name: 'b', status: 'unchanged' });
  expect(world.pushes).toEqual([]);
  world.manifests.a = { id: 'renamed', name: 'Renamed', version: '2' };
  const update = state().installAddonWithOutcome(addressOf('a'));
  await vi.advanceTimersByTimeAsync(200);
  expect(await update).toEqual({ name: 'Renamed', status: 'updated', from: '1', to: '2' });
  void state().pullAddons();
  await settle();
  expect([ids(), state().addons[0]?.enabled, world.pushes]).toEqual([['renamed', 'b'], false, [['renamed', 'b']]]);
  end();
});

test('an add-on can be off for one profile only, and the array stays the same otherwise', async () => {
  const { state, switchOff, end } = start({ account: { addons: [addon('a'), addon('b')] } });
  await settle();
  expect(state().activeAddons).toBe(state().addons);
  switchOff('b');
  const { activeAddons } = state();
  expect([activeAddons, state().addons].map((list) => list.map(({ enabled }) => enabled))).toEqual([
    [true, false],
    [true, true],
  ]);
  switchOff('b');
  expect(state().activeAddons).toBe(activeAddons);
  end();
});

test('with random delays and syncs, the user’s last edit always wins', async () => {
  for (let seed = 1; seed <= 200; seed++) {
    const random = createRandom(seed);
    const { state, storedIds, world, emit, end } = start({ account: { addons: [addon('a'), addon('b'), addon('c')] } });
    await settle();
    world.latency = () => random.between(1, 4000);
    let wanted = ['a', 'b', 'c'];
    for (let step = 0; step < 12; step++) {
      if (random.happens(0.5)) void emit({ type: 'changed' });
      if (random.happens(0.3)) {
        const id = random.pick(['a', 'b', 'c']);
        if (wanted.includes(id)) {
          state().removeAddon(id);
          wanted = wanted.filter((one) => one !== id);
        } else {
          state().installAddon(addressOf(id), addon(id).manifest);
          wanted = [...wanted, id];
        }
      }
      await vi.advanceTimersByTimeAsync(random.between(0, 3000));
    }
    await settle();
    const account = world.account.addons.map(({ id }) => id);
    expect({ seed, here: storedIds(), account }).toEqual({ seed, here: wanted, account: wanted });
    end();
  }
});
