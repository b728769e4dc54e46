import { expect, test } from 'vitest';
import { createStore } from '../store/store';
import { createSessions } from './sessions';

const SESSION = 'c82cbbd3-7289-40d4-8fa4-4e3bf35da39f';
const HEAD = 'eyJhbGciOiJIUzI1NiIsInR5cCI6IkpXVCJ9';
const CLAIMS =
  'eyJzdWIiOiJhbm5hIiwic2lkIjoiYzgyY2JiZDMtNzI4OS00MGQ0LThmYTQtNGUzYmYzNWRhMzlmIiwiZ2VuIjoxLCJpYXQiOjE4MDAwMDAwMDAsImV4cCI6MTgwMDAwMzYwMH0';
const SIGNATURE = 'ti7uDflnALzay8TnnBADSfh9dkaQcVWRDSV6d9-ax5U';

test('an access token from an earlier version works until it expires, and a forged one never', async () => {
  const store = createStore();
  store.table('keys').set('backend', 'access', 'a key');
  store.table('sessions').set('anna', SESSION, { arrived: true, generation: 1 });
  let now = 1_800_000_000_000;
  const sessions = createSessions(store, { now: () => now }, { exists: () => true }, () => {});
  const resultFor = (token: string) => sessions.check(token).catch(({ body }) => body.messageKey);

  expect(await resultFor(`${HEAD}.${CLAIMS}.${SIGNATURE}`)).toEqual({ accountId: 'anna', sessionId: SESSION });
  const unsigned = Buffer.from('{"alg":"none","typ":"JWT"}').toString('base64url');
  const others = Buffer.from(JSON.stringify({ sub: 'ben', sid: SESSION, exp: 2e9 })).toString('base64url');
  for (const forged of [`${unsigned}.${CLAIMS}.`, `${HEAD}.${others}.${SIGNATURE}`, `${HEAD}.${CLAIMS}`, 'x']) {
    expect(await resultFor(forged)).toBe('api.errors.invalidToken');
  }
  now += 3_600_000;
  expect(await resultFor(`${HEAD}.${CLAIMS}.${SIGNATURE}`)).toBe('api.errors.tokenHasExpired');
});
