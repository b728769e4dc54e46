import { once } from 'node:events';
import { request } from 'node:http';
import { expect, test } from 'vitest';
import type { AccountDevice } from '../../tests/backend';
import { hashSecret } from '../accounts/secrets';
import type { Change } from '../store/database';
import { startTestBackend } from '../testBackend';

const { address, client } = await startTestBackend();

const two = () => Promise.all([client.createAccount(), client.createAccount()]);
const read = async (device: AccountDevice, path = '') => (await device.request('GET', `/friends${path}`)).data;
const ask = async (from: AccountDevice, to: AccountDevice) =>
  from.call('POST', '/friends/request', { friendCode: (await read(to, '/code')).friendCode });

test('only the one who was asked can accept, and only once', async () => {
  const [[ann, ben], stranger] = await Promise.all([two(), client.createAccount()]);
  await ask(ann, ben);
  expect((await ask(ann, ben)).status).toBe(409);
  const [request] = await read(ben, '/requests');
  expect(request).toMatchObject({ fromUsername: ann.user.username, status: 'pending' });
  const statuses = [];
  for (const who of [ann, stranger, ben, ben]) {
    statuses.push((await who.call('POST', `/friends/accept/${request.friendshipId}`)).status);
  }
  expect(statuses).toEqual([404, 404, 200, 404]);
  expect(await read(ann)).toMatchObject([{ userId: ben.user.id, isOnline: false }]);
  expect(await read(ann, '/sent')).toEqual([]);
});

test('a name is found with the @ that the settings show before it', async () => {
  const [ann, ben] = await two();
  await ann.request('POST', '/friends/request', { username: `@${ben.user.username}` });
  expect(await read(ben, '/requests')).toMatchObject([{ fromUsername: ann.user.username }]);
});

test('a block ends the friendship, and the blocked user finds nobody until it is lifted', async () => {
  const [ann, ben] = await two();
  await ask(ann, ben);
  expect((await ask(ben, ann)).body.data.status).toBe('accepted');
  await ann.request('POST', `/friends/block/${ben.user.id}`);
  expect([await read(ann), await read(ben), await read(ben, '/blocked')]).toEqual([[], [], []]);
  expect((await ask(ben, ann)).body.error).toBe('User not found');
  expect((await ben.call('POST', `/friends/unblock/${ann.user.id}`)).status).toBe(404);
  await ann.request('POST', `/friends/unblock/${ben.user.id}`);
  expect((await ask(ben, ann)).status).toBe(200);
});

test('an account sends requests only once its address is confirmed, but can accept one before', async () => {
  const [ann, newcomer] = await Promise.all([client.createAccount(), client.createAccount({ confirmed: false })]);
  const refused = await ask(newcomer, ann);
  expect([refused.status, refused.body.code, await read(ann, '/requests')]).toEqual([403, 'EMAIL_NOT_VERIFIED', []]);
  await ask(ann, newcomer);
  const [request] = await read(newcomer, '/requests');
  await newcomer.request('POST', `/friends/accept/${request.friendshipId}`);
  expect(await read(ann)).toHaveLength(1);
});

test('guessing codes is limited', async () => {
  const ann = await client.createAccount();
  const guess = async () => (await ann.call('POST', '/friends/request', { friendCode: 'AAAAAAAA' })).status;
  for (let count = 0; count < 30; count++) expect(await guess()).toBe(404);
  expect(await guess()).toBe(429);
});

test("a deleted account disappears from others' lists, and its code is unknown", async () => {
  const [ann, ben] = await two();
  const code = await read(ben, '/code');
  await ask(ann, ben);
  await ask(ben, ann);
  await ben.request('POST', '/auth/account/delete', { password: ben.password, confirmation: 'DELETE' });
  expect(await read(ann)).toEqual([]);
  expect((await ann.call('POST', '/friends/request', code)).status).toBe(404);
});

test('a friend request that arrives after its account was deleted is not stored', async () => {
  const [ann, ben] = await two();
  const headers = { Authorization: `Bearer ${ann.tokens.accessToken}`, Expect: '100-continue' };
  const late = request(`${address}/friends/request`, { method: 'POST', headers });
  late.flushHeaders();
  await once(late, 'continue');
  await ann.request('POST', '/auth/account/delete', { password: ann.password, confirmation: 'DELETE' });
  late.end(JSON.stringify({ username: ben.user.username }));
  const [response] = await once(late, 'response');
  expect([response.statusCode, await read(ben, '/requests')]).toEqual([401, []]);
});

test('records that an earlier version left of a deleted account break no list', async () => {
  const password = await hashSecret('Password1');
  const ann = { id: 'ann', email: 'ann@example.org', username: 'ann', emailVerified: true, password };
  const records: Change[] = [
    ['accounts', 'everyone', ann.id, ann],
    ...(['friends', 'sent', 'received'] as const).map(
      (state): Change => ['friendships', ann.id, `gone-${state}`, { id: state, state, since: 0 }],
    ),
  ];
  const database = { read: () => records, write: async () => {}, close: async () => {} };
  const { client: own } = await startTestBackend({ database });
  const device = await own.signIn(ann.email, 'Password1');
  expect(await Promise.all(['', '/sent', '/requests'].map((path) => read(device, path)))).toEqual([[], [], []]);
});
