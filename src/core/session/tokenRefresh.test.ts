import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppStateValue } from '#/platform/device/appState';
import { createTokenRefresh, decodeExp, deviceJitterMs } from './tokenRefresh';

const MINUTE = 60_000;
const tokenUntil = (time: number) => `x.${btoa(JSON.stringify({ name: 'Zoë', exp: time / 1000 }))}.x`;

function createWorld(life: number) {
  let token: string | null = tokenUntil(Date.now() + life);
  let setAppState: (state: AppStateValue) => void = () => {};
  const tryRefreshToken = vi.fn(async () => {
    token = tokenUntil(Date.now() + 60 * MINUTE);
    return token;
  });
  const refresh = createTokenRefresh({
    tokens: { getAccessToken: () => token, hasStoredSession: async () => true, tryRefreshToken },
    deviceId: () => 'mobile-1',
    onAppStateChange(listener) {
      setAppState = listener;
      return () => {};
    },
  });
  return { refresh, tryRefreshToken, setAppState: (state: AppStateValue) => setAppState(state) };
}

beforeEach(() => void vi.useFakeTimers({ now: 1_800_000_000_000 }));
afterEach(() => void vi.useRealTimers());

test.each([
  [10 * MINUTE, 5 * MINUTE],
  [2 * MINUTE, 0],
  [-MINUTE, 0],
])('a token that expires in %i ms is renewed after %i ms plus the delay of the device', async (life, wait) => {
  const { refresh, tryRefreshToken } = createWorld(life);
  refresh.scheduleProactiveRefresh();
  refresh.scheduleProactiveRefresh();
  const delay = deviceJitterMs('mobile-1');
  expect(delay).toBeLessThan(2 * MINUTE);
  await vi.advanceTimersByTimeAsync(wait + delay - 1);
  expect(tryRefreshToken).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(tryRefreshToken).toHaveBeenCalledOnce();
});

test.each([
  [6 * MINUTE, 0],
  [4 * MINUTE, 1],
])('returning to the app with %i ms left renews the token %i times', async (life, times) => {
  const { refresh, tryRefreshToken, setAppState } = createWorld(life);
  const end = refresh.startForegroundRefresh();
  setAppState('background');
  setAppState('active');
  await vi.advanceTimersByTimeAsync(0);
  expect(tryRefreshToken).toHaveBeenCalledTimes(times);
  end();
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ['a valid token', 10 * MINUTE, false, 0],
  ['an expired token', -MINUTE, false, 1],
  ['a refused token', 10 * MINUTE, true, 1],
])('opening the sync socket with %s', async (_, life, wasRefused, times) => {
  const { refresh, tryRefreshToken } = createWorld(life);
  const token = await refresh.freshAccessToken(wasRefused);
  expect(tryRefreshToken).toHaveBeenCalledTimes(times);
  expect(decodeExp(token!)! * 1000).toBeGreaterThan(Date.now());
});

test.each(['', 'a.b.c', `x.${btoa('{"exp":"soon"}')}.x`])('"%s" has no readable expiry time', (token) => {
  expect(decodeExp(token)).toBeNull();
});
