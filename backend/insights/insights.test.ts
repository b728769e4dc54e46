import { expect, test } from 'vitest';
import type { AccountDevice } from '../../tests/backend';
import { startTestBackend } from '../testBackend';

const { client } = await startTestBackend();

const send = (device: AccountDevice, fields: object) =>
  device.call('POST', '/insights/sessions', {
    clientIdempotencyKey: 'one',
    mediaImdbId: 'kitsu:1',
    mediaType: 'series',
    mediaTitle: 'A title',
    season: null,
    episode: null,
    platform: 'android',
    startedAt: '2026-01-05T20:00:00.000Z',
    activeSeconds: 30,
    ...fields,
  });

test('the checkpoints of one viewing add up, each of them once', async () => {
  const device = await client.createAccount();
  const later = { startedAt: '2026-01-05T20:00:30.000Z', activeSeconds: 5 };
  const totals = [];
  for (const fields of [{}, later, later, { clientIdempotencyKey: 'two' }]) {
    totals.push((await send(device, fields)).body.data.activeSeconds);
  }
  expect(totals).toEqual([30, 35, 35, 30]);
});

test('clearing the watch history clears the recap', async () => {
  const device = await client.createAccount();
  const watched = async () => (await device.request('GET', '/insights?range=year')).data.topTitles.length;
  await send(device, { startedAt: new Date().toISOString() });
  expect(await watched()).toBe(1);
  await device.request('DELETE', '/user/history');
  expect(await watched()).toBe(0);
});

test("a viewing for another account's profile or without a time is rejected", async () => {
  const [device, stranger] = await Promise.all([client.createAccount(), client.createAccount()]);
  expect((await send(stranger, { profileId: device.profileId })).status).toBe(404);
  expect((await send(device, { startedAt: 'yesterday' })).status).toBe(422);
});
