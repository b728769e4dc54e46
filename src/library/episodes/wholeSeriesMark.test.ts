import { expect, test } from 'vitest';
import { withoutSeriesMark } from './wholeSeriesMark';

test.each([
  ['another title of the series', { tt1: '', tt2: '1:1-2' }, 0],
  ['no episode, as all were watched', { tt1: '' }, 2],
])('undoing a mark that covered %s keeps later progress', (_what, episodes, count) => {
  const watchedAt = '2026-01-01T20:00:00.000Z';
  const seen = [1, 2].map((episode) => ({ season: 1, episode }));
  const row = { imdbId: 'tt1', type: 'series' as const, title: '', progress: 100, duration: 1500, currentTime: 1500 };
  const begunSince = { season: 1, episode: 3 };
  const history = [
    { ...row, ...begunSince, progress: 40, currentTime: 600, watchedAt: '2026-03-01T20:00:00.000Z' },
    ...seen.map((episode) => ({ ...row, ...episode, watchedAt })),
  ];
  const at = '2026-02-01T20:00:00.000Z';
  const mark = { from: at, until: at, episodes, places: [] };
  const wanted = { imdbId: 'tt1', title: '', watched: false, episodes: [...seen, begunSince] };
  const [request] = withoutSeriesMark(mark, [wanted], { history, watchedIndex: [] });
  expect(request?.episodes).toHaveLength(count);
});

test.each([
  ['all its episodes', [1, 2, 3], 3],
  ['the last one, but not all', [1, 3], 0],
])('unmarking a series that the player marked after %s unmarks %s', (_what, played, count) => {
  const row = { imdbId: 'tt1', progress: 100, watchedAt: '2026-01-01T20:00:00.000Z' };
  const special = { ...row, season: 0, episode: 1, nextSeas: 0, nextEp: 2 };
  const history = played.map((episode) => ({
    ...row,
    season: 1,
    episode,
    ...(episode < 3 && { nextSeas: 1, nextEp: episode + 1 }),
  }));
  const wanted = { imdbId: 'tt1', watched: false, episodes: played.map((episode) => ({ season: 1, episode })) };
  const left = withoutSeriesMark(undefined, [wanted], { history: [special, ...history], watchedIndex: [] });
  expect(left.flatMap(({ episodes }) => episodes)).toHaveLength(count);
});
