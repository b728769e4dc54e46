import { afterEach, expect, test, vi } from 'vitest';
import type { AddonMeta } from '#/addons/addonTypes';
import { msUntilNextLocalMidnight } from '#/core/values/times';
import { type AgendaSeries, addDays, buildAgenda, compactAgendaSeries, dayLabel } from './calendarAgenda';
import { createCalendarMetasStore } from './calendarMetasStore';
import { buildMonthGrid, defaultSelectedDay, gridLocale, monthTitle, rowsByDay, shiftMonth } from './calendarMonth';
import { mergeSeriesSet } from './followedSeries';

afterEach(() => vi.unstubAllEnvs());

const TODAY = '2026-03-10';
const series = (
  id: string,
  ...videos: [season: number, episode: number, days: number, title?: string][]
): AgendaSeries => ({
  id,
  name: id,
  videos: videos.map(([season, episode, days, title]) => ({ season, episode, title, released: addDays(TODAY, days) })),
});

test.each([
  ['America/New_York', '2026-03-08', 23],
  ['America/New_York', '2026-11-01', 25],
  ['Pacific/Auckland', '2026-04-05', 25],
  ['Pacific/Auckland', '2026-09-27', 23],
])('in %s the day %s, on which the clocks change, has %i hours and the right neighbours', (zone, day, hours) => {
  vi.stubEnv('TZ', zone);
  expect(msUntilNextLocalMidnight(new Date(`${day}T00:00:00`))).toBe(hours * 3_600_000);
  expect([-1, 0, 1].map((days) => dayLabel(addDays(day, days), day))).toEqual(['Yesterday', 'Today', 'Tomorrow']);
});

test.each([
  ['fa-IR', 'آوریل ۲۰۲۷', '۵ آوریل'],
  ['th-TH', 'เมษายน 2570', '5 เม.ย.'],
  ['en-GB', 'April 2027', '5 Apr'],
])('for a browser in %s the month view names the days that its grid shows', (own, month, day) => {
  const locale = gridLocale(own);
  expect(monthTitle('2027-04', locale)).toBe(month);
  expect(dayLabel('2027-04-05', '2027-04-01', locale)).toContain(day);
});

test('the windows reach 30 days back and 60 ahead, and today is coming up', () => {
  const { upcoming, recent } = buildAgenda(
    [series('a', [1, 1, -31], [1, 2, -30], [1, 3, -1], [1, 4, 0], [1, 5, 60], [1, 6, 61])],
    TODAY,
  );
  expect([upcoming, recent].map((days) => days.map(({ rows }) => rows[0]?.episodes[0]))).toEqual([
    [4, 5],
    [3, 2],
  ]);
});

test('episodes of one day make one row, and the stored form of a series gives the same rows', () => {
  const show = series(
    'a',
    [1, 1, -400],
    [3, 2, 1],
    [3, 1, 1, 'Pilot'],
    [3, 3, 2],
    [3, 5, 2],
    [3, 6, 3, 'TBA.'],
    [3, 7, 4, 'End'],
    [3, 7, 4],
    [0, 1, 5, 'Episode #0.1'],
  );
  const agenda = buildAgenda([show], TODAY);
  expect(agenda.upcoming.flatMap(({ rows }) => rows.map((row) => [row.episodeText, row.title, row.label]))).toEqual([
    ['S3 E1-E2', undefined, 'Season premiere'],
    ['S3 E3, E5', undefined, null],
    ['S3 E6', undefined, null],
    ['S3 E7', 'End', 'Season finale'],
    ['S0 E1', undefined, null],
  ]);
  const compact = compactAgendaSeries(show, TODAY);
  expect(compact.videos).toHaveLength(8);
  expect(buildAgenda([compact], TODAY)).toEqual(agenda);
});

test('on past days, fully watched series come last, also in the month view', () => {
  const all = [series('a', [1, 1, -1]), series('b', [1, 1, -1], [1, 2, -1], [2, 1, -1]), series('c', [1, 1, -1])];
  const rows = rowsByDay(buildAgenda(all, TODAY, (id, season, episode) => id !== 'c' && season === 1 && episode === 1));
  const weeks = buildMonthGrid('2026-03', rows, TODAY);
  expect([weeks.length, weeks[0]?.[0]?.day]).toEqual([6, '2026-02-23']);
  expect(weeks[2]?.[0]).toMatchObject({ date: 9, thumbs: [{ seriesId: 'b' }, { seriesId: 'c' }], overflow: 1 });
  expect(buildMonthGrid('2027-02', rows, TODAY)).toHaveLength(4);
  expect([0, 10].map((delta) => defaultSelectedDay(shiftMonth('2026-03', delta), TODAY, rows))).toEqual([
    '2026-03-09',
    '2027-01-01',
  ]);
});

test.each([
  ['tt1000001:1:1', true],
  ['tt2000002:1:1', false],
])('if only S1E1 of tt1000001 was watched, its listed episode with the id %s is watched: %s', (id, watched) => {
  const listed = { id: 'tt1000001', name: 'a', videos: [{ id, season: 1, episode: 4, released: addDays(TODAY, -1) }] };
  const isWatched = (...episode: unknown[]) => episode.join(':') === 'tt1000001:1:1';
  expect(buildAgenda([listed], TODAY, isWatched).recent[0]?.rows[0]?.watched).toBe(watched);
});

test('follows saved series, and others with an episode that was watched for more than a moment', () => {
  const saved = (imdbId: string, fields = {}) => ({ imdbId, type: 'series', title: imdbId, addedAt: '', ...fields });
  const seen = (imdbId: string, progress?: number) => ({ imdbId, type: 'series' as const, progress, watchedAt: '' });
  const library = [
    saved('film', { type: 'movie' }),
    saved('gone', { isInLibrary: false }),
    saved('listed', { isInLibrary: false, watchlist: true }),
  ];
  const followed = mergeSeriesSet(library, [
    seen('glance', 4),
    seen('begun', 1),
    seen('begun', 5),
    seen('marked'),
    seen('listed'),
  ]);
  expect(followed.map(({ imdbId, inLibrary }) => [imdbId, inLibrary])).toEqual([
    ['listed', true],
    ['begun', false],
    ['marked', false],
  ]);
});

test('only a new series is requested, until the results are cleared', async () => {
  const getMetadata = vi.fn(
    async (_: string, id: string) => (id === 'slip' ? { id, name: id } : series(id, [1, 1, 1])) as AddonMeta,
  );
  const storage = { getJSON: () => null, setJSON: vi.fn() };
  const { store, load, clearResults } = createCalendarMetasStore({
    profileId: 'p',
    storage,
    getMetadata,
    now: Date.now,
  });
  const requestedBy = async (...ids: string[]) => {
    getMetadata.mockClear();
    await load(ids);
    return getMetadata.mock.calls.map(([, id]) => id);
  };
  await load(['a', 'slip']);
  expect(await requestedBy('a', 'slip', 'b')).toEqual(['slip', 'b']);
  expect([store.getState(), storage.setJSON.mock.lastCall?.[1]]).toMatchObject([
    { metas: { a: { name: 'a' }, b: { name: 'b' } } },
    { metas: { a: { name: 'a' }, b: { name: 'b' } } },
  ]);
  clearResults();
  expect(await requestedBy('a', 'b')).toEqual(['a', 'b']);
  expect(getMetadata).toHaveBeenLastCalledWith('series', 'b', { acceptsStale: false });
});

test('stored episodes show at once and survive a failed load; without any, the load fails', async () => {
  let stored: unknown = null;
  const storage = {
    getJSON: <Value>() => stored as Value,
    setJSON: (_: string, value: unknown) => {
      stored = value;
    },
  };
  const getMetadata = vi.fn(
    async (_: string, id: string): Promise<AddonMeta | null> => series(id, [1, 1, 1]) as AddonMeta,
  );
  const open = () => createCalendarMetasStore({ profileId: 'p', storage, getMetadata, now: () => Date.parse(TODAY) });
  await open().load(['a']);
  // A response without episodes counts as an add-on's mistake, so the series keeps its earlier ones.
  getMetadata.mockResolvedValueOnce({ id: 'a', name: 'a' } as AddonMeta);
  const again = open();
  await again.load(['a']);
  expect(again.store.getState().metas.a?.videos).toHaveLength(1);

  getMetadata.mockRejectedValue(new Error('offline'));
  const { store, load } = open();
  expect(store.getState()).toMatchObject({ loading: false, metas: { a: { name: 'a' } } });
  await load(['a', 'b']);
  expect(store.getState()).toMatchObject({ failed: false, metas: { a: { name: 'a' } } });
  await load(['b']);
  expect(store.getState()).toMatchObject({ failed: true, loading: false });
  getMetadata.mockResolvedValue(null);
  await load(['b']);
  expect(store.getState(), 'a series that no add-on knows').toMatchObject({ failed: false, loading: false });
  expect(open().store.getState().metas).toHaveProperty('a');
});
