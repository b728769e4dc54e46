import { expect, test } from 'vitest';
import { createStore } from '../store/store';
import { createChanges } from './changes';
import { createDismissals } from './dismissals';
import { createLibrary } from './library';

const minute = (at: number) => Date.UTC(2026, 2, 1, 12, at);
const iso = (at: number) => new Date(minute(at)).toISOString();
const phone = { accountId: 'account', deviceId: 'phone' };
const tablet = { accountId: 'account', deviceId: 'tablet' };
const row = (at: number, more: object = {}) =>
  ({ imdbId: 'tt1', type: 'movie', title: 'tt1', addedAt: iso(0), updatedAt: iso(at), ...more }) as const;

function setUp(startedAt = 30) {
  const store = createStore();
  const clock = { minutes: startedAt, now: () => minute(clock.minutes) };
  const changes = createChanges(store, clock, { send: () => {} } as never);
  return {
    store,
    clock,
    changes,
    library: createLibrary(store, clock, changes, createDismissals(store, clock, changes)),
  };
}

test('the latest change of each mark wins, in any order of arrival and across a removal of the title', () => {
  const { library } = setUp();
  library.push(phone, 'anna', [row(1, { isInLibrary: true, changed: { isInLibrary: iso(1) } })]);
  library.remove(phone, 'anna', 'tt1', minute(10));
  expect(library.get('anna', 'tt1')).toBeNull();
  library.push(tablet, 'anna', [row(5, { isInLibrary: true, watched: true, changed: { watched: iso(5) } })]);
  expect(library.get('anna', 'tt1')).toMatchObject({ isInLibrary: false, watched: true });
  library.setMark(phone, 'anna', 'tt1', 'watched', false, minute(4));
  library.push(tablet, 'anna', [row(12, { isInLibrary: true, changed: { isInLibrary: iso(12) } })]);
  library.remove(phone, 'anna', 'tt1', minute(11));
  expect(library.get('anna', 'tt1')).toMatchObject({ isInLibrary: true, watched: true });
});

test.each([
  ['with the times of its marks', { isFavorite: minute(2), isInLibrary: 0, watchlist: 0 }],
  ['before marks had times', undefined],
])('a title removed by an earlier version %s stays removed until it is saved again', (_, times) => {
  const { store, library } = setUp();
  const revision = { profileId: 'anna', resource: 'library', resourceId: 'tt1', deleted: true, deviceId: 'phone' };
  store.table('revisions').set('account', 'anna|library|tt1', { ...revision, revision: 1, changedAt: minute(10) });
  if (times) store.table('libraryMarks').set('anna', 'tt1', times);
  const save = (at: number) =>
    library.push(tablet, 'anna', [row(at, { isInLibrary: true, changed: { isInLibrary: iso(at) } })]);
  save(5);
  library.push(tablet, 'anna', [row(6)]);
  expect(library.get('anna', 'tt1')).toBeNull();
  save(15);
  expect(library.get('anna', 'tt1')).toMatchObject({ isInLibrary: true });
});

test('a slow earlier request does not undo the later change of an older app whose clock is ahead', () => {
  const { clock, library } = setUp(30);
  library.push(phone, 'anna', [row(35, { isFavorite: true })]);
  clock.minutes = 36;
  library.push(phone, 'anna', [row(34)]);
  expect(library.get('anna', 'tt1')).toMatchObject({ isFavorite: true });
});

test('after a backup is restored, a device that has seen later revisions still gets all new changes', () => {
  const { changes: lost, library: lostLibrary } = setUp(30);
  for (const imdbId of ['tt1', 'tt2', 'tt3']) lostLibrary.push(phone, 'anna', [row(20, { imdbId })]);
  const receivedLost = lost.highest('account');
  const { changes, library } = setUp(40);
  for (const imdbId of ['tt4', 'tt5', 'tt6', 'tt7']) library.push(tablet, 'anna', [row(35, { imdbId })]);
  expect(changes.since('account', 'anna', receivedLost).map(({ resourceId }) => resourceId)).toEqual([
    'tt4',
    'tt5',
    'tt6',
    'tt7',
  ]);
});
