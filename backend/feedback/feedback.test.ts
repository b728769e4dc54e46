import { expect, test } from 'vitest';
import { startTestBackend } from '../testBackend';

const { client } = await startTestBackend();

const REPORT = {
  kind: 'bug',
  title: 'No sound',
  text: 'After a seek it is silent.',
  platforms: ['phone'],
  contact: 'me@example.org',
};

test('a report is read only with its receipt on its device, or by its account', async () => {
  const asGuest = async (device: string, path: string, body: object) =>
    (await client.call('POST', path, body, { 'X-Device-Id': device })).body.data;
  const { id, receipt } = await asGuest('one', '/feedback', REPORT);
  const read = async (device: string, token: string) =>
    (await asGuest(device, '/feedback/status', { receipts: [token] })).items;
  expect(await read('one', receipt)).toMatchObject([{ id, status: 'new' }]);
  expect(await read('two', receipt)).toEqual([]);
  expect(await read('one', 'a'.repeat(43))).toEqual([]);

  const [sender, stranger] = await Promise.all([client.createAccount(), client.createAccount()]);
  await sender.ask('POST', '/feedback', REPORT);
  expect((await (await sender.another()).ask('POST', '/feedback/status')).data.items).toHaveLength(1);
  expect((await stranger.ask('POST', '/feedback/status')).data.items).toEqual([]);
});

test('the board lists ideas without their sender, and counts one vote for each account', async () => {
  const account = await client.createAccount();
  await account.ask('POST', '/feedback', REPORT);
  const { id } = (await account.ask('POST', '/feedback', { ...REPORT, kind: 'idea' })).data;
  const { items } = (await client.call('GET', '/board?tab=all&q=SOUND')).body.data;
  expect(items).toMatchObject([{ id }]);
  expect(JSON.stringify(items)).not.toMatch(new RegExp(`me@example|${account.user.id}`));
  const path = `/board/${id}/vote`;
  expect((await client.call('POST', path, { value: 1 })).status).toBe(401);
  await account.ask('POST', path, { value: 1 });
  expect((await account.ask('POST', path, { value: -1 })).data).toEqual({ votes: 0, downvotes: 1, myVote: -1 });
  expect((await account.ask('DELETE', path)).data).toEqual({ votes: 0, downvotes: 0, myVote: 0 });
});
