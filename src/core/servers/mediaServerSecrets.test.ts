import { expect, test, vi } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { createMediaServerSecrets } from './mediaServerSecrets';

const secret = { token: 't', userId: 'u', deviceId: 'd' };

test('a wipe finds the credentials of all profiles, even after a restart', async () => {
  const secure = createMemorySecureStore();
  const storage = createStorage(createMemoryStore());
  const before = createMediaServerSecrets(secure, storage);
  await before.set(null, 'home', secret);
  await before.set('p:1', 'home', secret);
  expect(await createMediaServerSecrets(secure, storage).get('guest', 'home')).toEqual(secret);

  await createMediaServerSecrets(secure, storage).wipeAll();
  expect([await secure.get('kz_ms_guest_home'), await secure.get('kz_ms_p_1_home')]).toEqual([null, null]);
});

test.each(['wipeAll', 'wipeProfile'] as const)('credentials read during %s are not cached', async (wipe) => {
  const [secure, storage] = [createMemorySecureStore(), createStorage(createMemoryStore())];
  await createMediaServerSecrets(secure, storage).set('p1', 'home', secret);
  const secrets = createMediaServerSecrets(secure, storage);
  const early = secrets.get('p1', 'home');
  const wiping = secrets[wipe]('p1');
  expect([await early, await secrets.get('p1', 'home')]).toEqual([null, null]);
  await wiping;
  expect(await secrets.get('p1', 'home')).toBeNull();
});

test('credentials that could not be read are read again', async () => {
  const [secure, storage] = [createMemorySecureStore(), createStorage(createMemoryStore())];
  await createMediaServerSecrets(secure, storage).set('p1', 'home', secret);
  const secrets = createMediaServerSecrets(secure, storage);
  vi.spyOn(secure, 'get').mockRejectedValueOnce(new Error('locked'));
  expect([await secrets.get('p1', 'home'), await secrets.get('p1', 'home')]).toEqual([null, secret]);
});

test('a rejection by the server is remembered until the next sign-in', async () => {
  const secrets = createMediaServerSecrets(createMemorySecureStore(), createStorage(createMemoryStore()));
  await secrets.set('p1', 'home', secret);
  await secrets.remove('p1', 'home', true);
  expect([await secrets.get('p1', 'home'), secrets.wasRejected('p1', 'home')]).toEqual([null, true]);
  await secrets.set('p1', 'home', secret);
  expect(secrets.wasRejected('p1', 'home')).toBe(false);
});
