import { expect, test } from 'vitest';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore, type KeyValueStore } from '#/platform/storage/store';
import { openBackendStorage } from './backendStorage';
import { prepareBackendStorage } from './session/prepareBackendStorage';

const [OWN, SECOND, FRIENDS] = ['http://127.0.0.1:4200', 'http://127.0.0.1:5000', 'https://friends.example'];
const prefixOf = (backend: string) => (backend === OWN ? '' : `kept ${backend} `);

/** The stored data that the app sees when it starts with this backend. */
function contentsAt(device: KeyValueStore, backend: string) {
  const storage = openBackendStorage(device, prefixOf(backend));
  return Object.fromEntries(storage.keys().map((key) => [key, storage.getString(key)]));
}

test('each backend has its own user data, while downloads are shared', () => {
  const device = createMemoryStore();
  const [own, friends] = [OWN, FRIENDS].map((backend) => openBackendStorage(device, prefixOf(backend)));
  const received: string[] = [];
  own!.onChange((key) => received.push(`own ${key}`));
  friends!.onChange((key) => received.push(`friends ${key}`));
  own!.set('user', 'ann');
  friends!.set('user', 'ben');
  friends!.set('downloads_p1', 'film');
  expect(received).toEqual(['own user', 'friends user', 'own downloads_p1', 'friends downloads_p1']);
  expect(contentsAt(device, OWN)).toEqual({ user: 'ann', downloads_p1: 'film' });
  expect(contentsAt(device, FRIENDS)).toEqual({ user: 'ben', downloads_p1: 'film' });
  expect(contentsAt(device, SECOND)).toEqual({ downloads_p1: 'film' });
});

/** User data as earlier versions stored it: without a key prefix for the `latest` backend, with one for all others. */
const stored = (users: Record<string, string>, latest: string) =>
  Object.entries(users).flatMap(([backend, user]) => {
    const prefix = backend === latest ? '' : `kept ${backend} `;
    return [
      [`${prefix}user`, user],
      [`${prefix}library_p1`, `of ${user}`],
      [`${prefix}kinzo.sessionBackend`, backend],
    ] as [string, string][];
  });

async function openEarlier(users: Record<string, string>, latest: string) {
  const secrets = createMemorySecureStore();
  for (const [backend, user] of Object.entries(users)) {
    await secrets.set(`${backend === latest ? '' : `kept ${backend} `}kinzo.refreshToken`, `token of ${user}`);
  }
  return { device: createMemoryStore(new Map(stored(users, latest))), secrets };
}

test.each([
  { what: "Kinzo's own backend last", latest: OWN, startedWith: OWN },
  { what: 'another one last', latest: FRIENDS, startedWith: OWN },
  { what: 'another one last, and now too', latest: FRIENDS, startedWith: FRIENDS },
  { what: 'a second one on this computer last', latest: SECOND, startedWith: OWN },
  { what: 'a second one on this computer last, and now too', latest: SECOND, startedWith: SECOND },
])('an update keeps every account that used $what', async ({ latest, startedWith }) => {
  const users = { [OWN]: 'ann', [latest === OWN ? FRIENDS : latest]: 'ben' };
  const { device, secrets } = await openEarlier(users, latest);
  for (const backend of [startedWith, OWN, latest]) {
    await prepareBackendStorage(device, secrets, backend, prefixOf(backend));
    for (const [address, user] of Object.entries(users)) {
      expect(contentsAt(device, address)).toEqual({ user, library_p1: `of ${user}` });
      expect(await secrets.get(`${prefixOf(address)}kinzo.refreshToken`)).toBe(`token of ${user}`);
    }
  }
});

test.each([
  { what: 'of one backend', users: { [FRIENDS]: 'ben' } },
  { what: 'of two backends', users: { [FRIENDS]: 'ben', [OWN]: 'ann' } },
])('an interrupted migration $what never gives a token to another backend', async ({ users }) => {
  for (let steps = 0; steps < 8; steps++) {
    const { device, secrets } = await openEarlier(users, FRIENDS);
    device.set('kinzo.sync.deviceId', 'mobile-1');
    let left = steps;
    const cutOff = Object.fromEntries(
      Object.entries(secrets).map(([name, run]) => [
        name,
        (...given: [string, string]) => (left-- > 0 ? run(...given) : new Promise(() => {})),
      ]),
    ) as unknown as typeof secrets;
    void prepareBackendStorage(device, cutOff, OWN, '');
    await new Promise(setImmediate);
    for (const backend of [OWN, FRIENDS, SECOND]) {
      await prepareBackendStorage(device, secrets, backend, prefixOf(backend));
      const user = (users as Record<string, string>)[backend];
      expect(contentsAt(device, backend).user).toBe(user);
      expect(await secrets.get(`${prefixOf(backend)}kinzo.refreshToken`)).toBe(user ? `token of ${user}` : null);
    }
  }
});

test('a new backend starts with the data of the guest', async () => {
  const guest = { guestMode: '1', library_guest: 'films', installedAddons: 'addons' };
  const device = createMemoryStore(new Map(Object.entries({ ...guest, 'kinzo.sync.deviceId': 'mobile-1' })));
  const start = (backend: string) =>
    prepareBackendStorage(device, createMemorySecureStore(), backend, prefixOf(backend));
  await start(FRIENDS);
  expect(contentsAt(device, FRIENDS)).toEqual(guest);
  openBackendStorage(device, prefixOf(FRIENDS)).set('library_guest', 'more');
  await start(FRIENDS);
  expect(contentsAt(device, FRIENDS)).toMatchObject({ library_guest: 'more' });
  expect(contentsAt(device, OWN)).toMatchObject(guest);
});

test('an update keeps the data of a guest at another backend, and the account of the own one', async () => {
  const guest = { guestMode: '1', library_guest: 'films' };
  const kept = stored({ [OWN]: 'ann' }, FRIENDS);
  const device = createMemoryStore(new Map([...Object.entries(guest), ...kept]));
  const ownAtAnotherPort = 'http://127.0.0.1:4210';
  for (const backend of [ownAtAnotherPort, FRIENDS]) {
    const prefix = backend === FRIENDS ? prefixOf(FRIENDS) : '';
    await prepareBackendStorage(device, createMemorySecureStore(), backend, prefix);
    expect(contentsAt(device, OWN)).toEqual({ user: 'ann', library_p1: 'of ann' });
  }
  expect(contentsAt(device, FRIENDS)).toEqual(guest);
});
