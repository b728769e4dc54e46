/*
 * Tests the season rules and the store that applies them, with a fake clock, server and app state
 * in place of the real services. The rule tests call pure functions with fixed days. The store
 * tests start a store, let its request finish, then move the clock and emit app states to see what
 * is published, fetched or cached.
 */
import { expect, test } from 'vitest';
import { createStorage } from '#/core/storage';
import type { AppStateValue } from '#/platform/device/appState';
import { createMemoryStore } from '#/platform/storage/store';
import {
  parseSeason,
  pickerWinter,
  seasonActive,
  seasonalAfterThemePick,
  type WinterSeason,
  winterDecision,
} from './winterLogic';
import { createWinterSeason } from './winterStore';

const HOUR = 3_600_000;
const season: WinterSeason = { id: 'winter-2026', start: '2026-12-01', end: '2027-01-06', picks: [] };

/**
 * Passing the same `values` map to two calls acts like an app restart on one device: storage
 * survives, while the store and clock start afresh.
 */
function startWinter(values = new Map<string, string | boolean>()) {
  // The clock starts one minute before the season's first day in UTC.
  const world = { now: Date.parse('2026-11-30T23:59:00Z'), serverAheadMs: 0, response: season as unknown, requests: 0 };
  let emitAppState = (_: AppStateValue) => {};
  const winter = createWinterSeason({
    storage: createStorage(createMemoryStore(values)),
    onAppStateChange: (listener) => {
      emitAppState = listener;
    },
    now: () => world.now,
    async fetchSeason() {
      world.requests += 1;
      if (world.response === 'offline') throw new Error('offline');
      return { season: world.response, date: new Date(world.now + world.serverAheadMs).toUTCString() };
    },
  });
  return {
    world,
    values,
    winter,
    // Wrapped in a function because `start` replaces the variable later; passing its current value
    // would keep the empty listener.
    emitAppState: (state: AppStateValue) => emitAppState(state),
    state: winter.store.getState,
  };
}

/**
 * A timer runs only after the pending promise callbacks, so by then the fake request has been
 * handled.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test('a season with an invalid field is rejected; invalid picks are dropped', () => {
  const picks = [...Array.from({ length: 50 }, (_, index) => `tt${index}`), 7, 'tt12345678901', 'nm1'];
  // Invalid picks must be dropped before the list is cut to 40. The other way round, the two at
  // the front would use up places and leave 38.
  expect(parseSeason({ ...season, picks: [7, 'nm1', ...picks] })?.picks).toEqual(picks.slice(0, 40));
  expect(parseSeason({ ...season, end: season.start, picks: null })?.picks).toEqual([]);
  // In order: a capital letter, an empty id, 41 characters, a day that 2025 doesn't have, and an
  // end before the start.
  const broken = [{ id: 'Winter' }, { id: '' }, { id: 'x'.repeat(41) }, { start: '2025-02-29' }, { end: '2026-11-30' }];
  expect(broken.map((change) => parseSeason({ ...season, ...change }))).toEqual(broken.map(() => null));
  expect(seasonActive(season, '2027-01-06')).toBe(true);
  expect(seasonActive(season, '2027-01-07')).toBe(false);
});

test('every season starts with the look on; after that the choice of the profile applies', () => {
  const today = '2026-12-24';
  const on = { id: season.id, state: 'on' } as const;
  const off = { id: season.id, state: 'off' } as const;
  const lastYear = { id: 'winter-2025', state: 'off' } as const;
  const plain = { render: false, write: null, toast: false };
  expect(winterDecision(season, today, lastYear, true)).toEqual({ render: true, write: on, toast: true });
  expect(winterDecision(season, today, null, true)).toEqual({ render: true, write: on, toast: true });
  expect(winterDecision(season, today, off, true)).toEqual(plain);
  expect(winterDecision(season, today, on, true)).toEqual({ ...plain, render: true });
  expect(winterDecision(season, today, null, false)).toEqual(plain);
  // Outside the season, even a stored "on" draws nothing.
  expect(winterDecision(season, '2026-11-30', on, true)).toEqual(plain);
  expect([on, off, lastYear, null].map((stored) => pickerWinter(season, today, stored))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(seasonalAfterThemePick(true, season)).toEqual(off);
  expect(seasonalAfterThemePick(false, season)).toBeNull();
});

test('the season begins at midnight UTC, as soon as the app is next active', async () => {
  const { world, winter, emitAppState, state } = startWinter();
  winter.start();
  // The second call must neither fetch again nor add another listener.
  winter.start();
  await settled();
  expect(world.requests).toBe(1);
  expect(state()).toMatchObject({ season, active: false });
  // Now 00:59 on 1 December. The fetch is an hour old, so becoming active only works out `active`
  // again, without a request.
  world.now += HOUR;
  emitAppState('active');
  expect(state().active).toBe(true);
  expect(world.requests).toBe(1);
  // Now 13 hours after the fetch, past the 12-hour limit. The request is counted at once, since
  // the fake counts it before anything is awaited.
  world.now += 12 * HOUR;
  emitAppState('active');
  expect(world.requests).toBe(2);
});

test('the server date corrects a wrong device clock, and is cached with the season for a day', async () => {
  const values = new Map<string, string | boolean>();
  const first = startWinter(values);
  first.world.serverAheadMs = 72 * HOUR;
  first.winter.start();
  await settled();
  // 30 November 23:59 plus 72 hours is 3 December 23:59.
  expect(first.winter.today()).toBe('2026-12-03');

  const later = startWinter(values);
  later.world.response = 'offline';
  later.world.now += 23 * HOUR;
  later.winter.start();
  // Checked before the request settles, so the season and the clock offset can only come from the
  // cache, which is 23 hours old.
  expect(later.state()).toMatchObject({ season, active: true });
  await settled();
  expect(later.winter.today()).toBe('2026-12-04');
  // The last attempt is 13 hours old, so the store fetches again and fails. The cache is now 36
  // hours old and no longer counts, which clears the season.
  later.world.now += 13 * HOUR;
  later.emitAppState('active');
  await settled();
  expect(later.state()).toMatchObject({ season: null, active: false });
});

test('the toast is shown once for each season and device and stays until it is dismissed', async () => {
  const { winter, state, values } = startWinter();
  winter.start();
  await settled();
  winter.setRender(true, true);
  // A later render that wants no toast must not take down the one on show.
  winter.setRender(true, false);
  expect(state()).toMatchObject({ render: true, toast: true });
  winter.dismissToast();
  winter.setRender(true, true);
  expect(state().toast).toBe(false);
  expect(values.get('winter_toast_shown_v1')).toBe(season.id);
});
