/*
 * Follows sign-in requests through one shared test backend, from creation through refused and
 * accepted answers to expiry. Two accounts take part, so that each step can also be tried by
 * someone to whom the request doesn't belong.
 */
import { expect, test } from 'vitest';
import { startTestBackend } from '../testBackend';

const { client } = await startTestBackend();

const PATH = '/media-servers/signin-requests';
const WISH = { entryId: 'e', flavor: 'emby', deviceName: 'Phone', platform: 'app', requesterPublicKey: 'key' };
const SEALED = { approverPublicKey: 'a', iv: 'b', ciphertext: 'c' };

test('a request is visible only to its account, can be answered once, and expires', async () => {
  const [device, stranger] = await Promise.all([client.createAccount(), client.createAccount()]);
  const own = `${PATH}/${(await device.request('POST', PATH, WISH)).data.requestId}`;
  expect((await stranger.request('GET', PATH)).data.requests).toEqual([]);
  expect((await device.request('GET', PATH)).data.requests).toMatchObject([{ ...WISH, status: 'pending' }]);

  // The order matters, as each call is awaited before the next. The stranger gets 404 three times,
  // then a Jellyfin wish without its code and an empty approval get 422. The latter leaves the
  // request pending, so the proper approval succeeds and the late denial gets 409.
  const responses = [
    await stranger.call('GET', own),
    await stranger.call('POST', `${own}/approve`, SEALED),
    await stranger.call('DELETE', own),
    await device.call('POST', PATH, { ...WISH, flavor: 'jellyfin' }),
    await device.call('POST', `${own}/approve`, {}),
    await device.call('POST', `${own}/approve`, SEALED),
    await device.call('POST', `${own}/deny`, {}),
  ];
  expect(responses.map(({ status }) => status)).toEqual([404, 404, 404, 422, 422, 200, 409]);
  expect((await device.request('GET', own)).data).toMatchObject({ status: 'approved', ...SEALED });
  expect((await device.request('GET', PATH)).data.requests).toEqual([]);

  // Exactly five minutes are enough, since a request whose expiry equals the current time is
  // already dropped.
  await client.advanceClock(5 * 60_000);
  expect((await device.call('GET', own)).status).toBe(404);
});
