import { expect, test } from 'vitest';
import { RequestFailure } from '#/core/requests/requestClient';
import { createStorage } from '#/core/storage';
import { isoTime } from '#/core/values/times';
import { createMemoryStore } from '#/platform/storage/store';
import {
  CW_DISMISSAL_MAX_AGE_MS,
  mergeDismissals,
  parseDismissals,
  removeUnfinishedRowsOf,
  upsertDismissal,
} from '../history/continueWatchingDismissals';
import type { HistoryItem } from '../history/historyItem';
import { createLibraryQueues } from './libraryQueues';
import { cancelTitleDelete, isHistoryDeleteSettled } from './pendingHistoryDeletes';
import { isLibraryDeleteSettled } from './pendingLibraryDeletes';
import { isSimklWriteSettled, parseSimklQueue, queueSimklWrite, settleSimklWrite } from './simklWriteQueue';

const at = (minute: number) => isoTime(Date.UTC(2026, 2, 1, 12, minute));
const row = (episode: number, progress: number | undefined, minute = 0): HistoryItem => ({
  imdbId: 'tt1',
  type: 'series',
  season: 1,
  episode,
  duration: 1000,
  progress,
  watchedAt: at(minute),
});

function failed(status?: number): RequestFailure {
  const failure = new RequestFailure('ERR_NETWORK', '', { method: '', baseURL: '', url: '' });
  if (status) failure.response = { status, headers: {}, data: {} };
  return failure;
}

test('statuses that settle a queued write', () => {
  const settled = (isSettled: (error?: unknown) => boolean) =>
    [undefined, 400, 401, 403, 404, 422, 500].filter((status) => isSettled(failed(status)));
  expect(settled(isLibraryDeleteSettled)).toEqual([404]);
  expect(settled(isHistoryDeleteSettled)).toEqual([400, 404]);
  expect(settled(isSimklWriteSettled)).toEqual([400, 403, 404, 422]);
  expect(isLibraryDeleteSettled()).toBe(true);
});

test('records with queued writes, or writes that were sent later, count as unknown to the backend', async () => {
  let now = 0;
  const storage = createStorage(createMemoryStore());
  storage.setItem('pending_library_dirty_old', '1');
  storage.setJSON('pending_library_dirty_p', ['tt3']);
  storage.setJSON('pending_history_deletes_p', [
    { imdbId: 'tt5', season: 1, at: at(5) },
    { imdbId: '' },
    { season: 1 },
  ]);
  const queues = createLibraryQueues(storage, { now: () => now, after: () => () => {} });
  queues.queueSaves('p', [row(1, 40)], 'pause');
  const knownToAccount = (askedAt: number) => {
    const { hasTitle, hasRow } = queues.known('p', askedAt);
    return [
      hasTitle('tt3'),
      hasRow('tt1:1:1'),
      hasRow('tt5:1:7'),
      hasTitle('tt1'),
      hasRow('tt1:1:2'),
      hasRow('tt5:2:1'),
    ];
  };
  expect(knownToAccount(0)).toEqual([false, false, false, true, true, true]);
  now = 10;
  queues.settleEdits('p', new Set(['tt3']));
  queues.settleSaves('p', [row(1, 40)]);
  queues.settleHistoryDeletes('p', queues.historyDeletes.read('p'));
  expect([queues.hasUnsent('p'), knownToAccount(9), knownToAccount(11)]).toEqual([
    false,
    [false, false, false, true, true, true],
    Array(6).fill(true),
  ]);
  expect([queues.known('old', 11).hasTitle('tt3'), queues.known('p', 11).hasTitle('tt3')]).toEqual([false, true]);
});

test('only the last change of a title is sent to Simkl', () => {
  const write = { kind: 'watched', imdbId: 'tt1', type: 'movie', watched: true } as const;
  const later = { ...write, watched: false };
  const queue = queueSimklWrite(queueSimklWrite({}, write), later);
  expect(Object.values(queue)).toEqual([later]);
  expect(settleSimklWrite(queue, write)).toEqual(queue);
  expect(settleSimklWrite(queue, later)).toEqual({});
  const foreign = { a: { ...write, imdbId: 'kitsu:1' }, b: { ...write, type: 'anime' }, c: { ...write, more: 1 } };
  expect(parseSimklQueue(foreign)).toEqual({ 'watched:tt1': write });
});

test('a dismissal lasts a year, and deletes the unfinished rows of its title', () => {
  const now = Date.parse(at(0));
  const entry = (imdbId: string, age: number) => ({ imdbId, dismissedAt: isoTime(now - age) });
  const list = [entry('tt1', 60_000)];
  expect(upsertDismissal(list, entry('tt1', 90_000))).toBe(list);
  expect(
    mergeDismissals(
      [entry('tt1', 50), entry('tt2', CW_DISMISSAL_MAX_AGE_MS)],
      [entry('tt1', 20), entry('tt3', CW_DISMISSAL_MAX_AGE_MS + 1)],
      now,
    ),
  ).toEqual([entry('tt1', 20), entry('tt2', CW_DISMISSAL_MAX_AGE_MS)]);
  expect(parseDismissals([{ imdbId: 'tt1', dismissedAt: 'soon' }, null, { ...list[0], more: 1 }])).toEqual(list);
  const rows = [row(1, 40), row(2, 100)];
  expect(removeUnfinishedRowsOf(rows, 'tt1')).toEqual([rows[1]]);
  expect(removeUnfinishedRowsOf(rows, 'tt2')).toBe(rows);
});

test('a later save of a row stays queued, and keeps the source of a position that the user chose', () => {
  const storage = createStorage(createMemoryStore());
  const queues = createLibraryQueues(storage, { now: () => 0, after: () => () => {} });
  const first = row(1, 10, 1);
  const later = row(1, 20, 2);
  queues.queueSaves('p', [first], 'pause');
  queues.queueSaves('p', [later], 'autosave');
  queues.settleSaves('p', [first]);
  expect(Object.values(queues.history.read('p'))).toEqual([{ ...later, updateSource: 'pause' }]);
  queues.settleSaves('p', [later]);
  queues.queueSaves('p', [{ ...first, duration: 50 }], 'pause');
  expect(storage.getAllKeys()).toEqual([]);
});

test('cancelling the deletion of a series keeps a later deletion of one episode', () => {
  const left = { imdbId: 'tt1', at: at(0), episodes: [1, 2].map((episode) => ({ season: 1, episode })) };
  const forgotten = { imdbId: 'tt1', season: 1, episode: 1, at: at(10) };
  expect(cancelTitleDelete([left, forgotten], left, row(2, 10, 20))).toEqual([forgotten]);
});
