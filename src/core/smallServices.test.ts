/*
 * Checks small core helpers one at a time, with an in-memory store, a rejecting fetch or a fake
 * clock in place of the device. The tests of sync events and of days touch state that would
 * outlive them, namely the bus's listeners, the console and the timers, so they end their
 * subscriptions and restore the rest before they finish.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryStore } from '#/platform/storage/store';
import { getOrCreateSyncDeviceId } from './deviceId';
import { fetchNetworkState, networkStateOf } from './network';
import { createReportGate } from './reports/reportGate';
import { serverProfileId } from './session/guestProfile';
import { landscapePlayerHeightDp } from './settings/values/playerHeight';
import { posterBadgeRating } from './settings/values/posterRating';
import { createStorage } from './storage';
import { emitAddonSync, subscribeAddonSync } from './syncBuses';
import { watchDay, watchReturns } from './useToday';

test('getJSON returns null for a missing or invalid value', () => {
  // An empty text takes the same path as a missing key, since getJSON parses 'null' for both. '{'
  // ends in its catch, while '[]' comes back as parsed.
  const storage = createStorage(
    createMemoryStore(new Map(Object.entries({ empty: '', broken: '{', none: 'null', list: '[]' }))),
  );
  expect(['absent', 'empty', 'broken', 'none', 'list'].map((key) => storage.getJSON(key))).toEqual([
    null,
    null,
    null,
    null,
    [],
  ]);
  expect(storage.getItem('absent')).toBeNull();
});

test('the device id is created once', () => {
  const storage = createStorage(createMemoryStore());
  const id = getOrCreateSyncDeviceId(storage);
  expect(id).toMatch(/^mobile-[\da-z]{10,}$/);
  expect(getOrCreateSyncDeviceId(storage)).toBe(id);
});

test('the backend gets no id for the guest profile', () => {
  expect([undefined, '', 'guest', 'p1'].map(serverProfileId)).toEqual([null, null, null, 'p1']);
});

test('an event reaches every listener, and emit waits for all of them even if some throw', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const done: string[] = [];
  // Three ways for a listener to finish: a throw before there is a promise, a rejection, and a
  // success one microtask later. The bus awaits each in its own try, so the first two can't keep
  // the third from running.
  const ends = [
    subscribeAddonSync(() => {
      throw new Error('at once');
    }),
    subscribeAddonSync(() => Promise.reject(new Error('later'))),
    subscribeAddonSync(async ({ type }) => {
      await Promise.resolve();
      done.push(type);
    }),
  ];
  await emitAddonSync({ type: 'changed' });
  expect(done).toEqual(['changed']);
  // The direct throw is logged while emit is still starting the listeners, the rejection only in a
  // later microtask. That fixes the order.
  expect(warn.mock.calls).toEqual([
    ['[AddonSync] listener threw:', 'at once'],
    ['[AddonSync] listener threw:', 'later'],
  ]);
  // Each subscription is ended twice: the second call finds the listener already gone from the set
  // and changes nothing.
  for (const end of [...ends, ...ends]) end();
  await emitAddonSync({ type: 'changed' });
  expect(done).toHaveLength(1);
  warn.mockRestore();
});

test('the network counts as connected unless the device says otherwise', async () => {
  // An undefined field doesn't count against the connection, but a false in either field does. So
  // the second device is offline although it has a network, and its ethernet counts as Wi-Fi.
  const states = [
    { isConnected: undefined, isInternetReachable: undefined, type: 'unknown' },
    { isConnected: true, isInternetReachable: false, type: 'ethernet' },
    { isConnected: false, isInternetReachable: undefined, type: 'none' },
  ];
  expect(states.map(networkStateOf)).toEqual([
    { isConnected: true, isWifi: false },
    { isConnected: false, isWifi: true },
    { isConnected: false, isWifi: false },
  ]);
  // A failed query assumes Wi-Fi, whereas an answer of type 'unknown' doesn't.
  expect(await fetchNetworkState(() => Promise.reject(new Error('x')))).toEqual({ isConnected: true, isWifi: true });
});

test('a report gate only counts admitted signatures', () => {
  const gate = createReportGate(2);
  // With a limit of two, neither the question nor the refused repeat of 'a' takes a place. 'b'
  // gets the second one and 'c' finds none left.
  expect([gate.wouldAdmit('a'), gate.admit('a'), gate.admit('a'), gate.admit('b'), gate.admit('c')]).toEqual([
    true,
    true,
    false,
    true,
    false,
  ]);
});

test('player height and poster ratings', () => {
  // Zero, NaN and a missing size all give the fallback of 411.
  const sizes = [{ width: 1080, height: 2400 }, { width: 0, height: 0 }, { width: Number.NaN, height: 5 }, undefined];
  expect(sizes.map((size) => landscapePlayerHeightDp(() => size))).toEqual([1080, 411, 411, 411]);
  expect([posterBadgeRating(7.25, true), posterBadgeRating(0, true), posterBadgeRating(8, false)]).toEqual([
    7.25,
    null,
    null,
  ]);
});

test('a new day is noticed soon after a night without timers', () => {
  vi.useFakeTimers({ now: new Date(2026, 6, 1, 20) });
  const onChange = vi.fn();
  const end = watchDay(onChange);
  // Moving the clock fires no timer. The one set at 20:00 still has a minute to run, the longest
  // that watchDay waits, so it fires during the next step.
  vi.setSystemTime(new Date(2026, 6, 2, 8));
  vi.advanceTimersByTime(60_000);
  expect(onChange).toHaveBeenCalled();
  end();
  vi.useRealTimers();
});

test('watchReturns calls back on a new day and after a long absence, but not in between', () => {
  vi.useFakeTimers({ now: new Date(2026, 6, 1, 20) });
  const onReturn = vi.fn();
  const end = watchReturns(onReturn);
  // Until 23:00 the calls of each minute keep the last sighting recent. Two more hours lead to
  // 01:00 and cross midnight once.
  vi.advanceTimersByTime(3 * 3_600_000);
  expect(onReturn).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2 * 3_600_000);
  expect(onReturn).toHaveBeenCalledTimes(1);
  // At 4 the last sighting, at 1, is three hours old. At 3 it lies an hour in the future, which
  // must not count as recent either.
  for (const hour of [4, 3]) {
    // The device sleeps until 4 the next morning. Then its clock is set back to 3.
    vi.setSystemTime(new Date(2026, 6, 2, hour));
    vi.advanceTimersByTime(60_000);
  }
  expect(onReturn).toHaveBeenCalledTimes(3);
  end();
  vi.useRealTimers();
});
