import { expect, test } from 'vitest';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { sentencePrefixes, sourcesHeaderTexts, streamsLoadingLabel } from './sourcesHeaderText';

const meta = {
  id: 'tt1',
  name: 'Show',
  releaseInfo: '2014–',
  runtime: '1h 5min',
  genres: [' ', 'Drama', 'Crime', 'War'],
  description: 'Of the show.',
  videos: [
    { id: 'tt1:1:5', title: 'Episode 5' },
    { id: 'tt1:0:3', title: 'Extra', overview: 'Of the extra.' },
    { id: 'news:clip:0', title: 'Storm' },
  ],
};

test.each([
  [
    { type: 'movie', resumeTime: 3725 },
    { episodeLine: '2014', metaLine: '1 h 5 min · Drama, Crime', resumeText: 'Resumes at 1:02:05' },
  ],
  [
    { episodeId: 'tt1:1:5', resumeTime: 0.5 },
    { episodeLine: 'S1 E5', phoneMetaLine: 'S1 E5 · 1 h 5 min · 2014', synopsis: '', resumeText: '' },
  ],
  [{ episodeId: 'tt1:0:3' }, { title: 'Show', episodeLine: 'Special 3 · Extra', synopsis: 'Of the extra.' }],
  [{ episodeId: 'kitsu:7:12', season: 2, episode: 1 }, { episodeLine: 'E12' }],
  [{ episodeId: 'news:clip:0' }, { episodeLine: 'Storm', phoneMetaLine: 'Storm · 1 h 5 min · 2014' }],
])('the header for %j', (params, texts) => {
  expect(sourcesHeaderTexts({ id: 'tt1', type: 'series', ...params }, meta)).toMatchObject(texts);
});

test.each<[Partial<StreamsRouteParams>, string]>([
  [{ resumeTime: 59.9, episodeId: 'tt1:2:5' }, 'Resuming S2 E5 at 0:59'],
  [{ torrentTitle: 'x' }, 'Resuming'],
  [{ resumeTime: 60, launch: { kind: 'nextSource', failed: { urls: [], keys: [] } } }, 'Finding the best source'],
])('the cover for %j says "%s"', (params, label) => {
  expect(streamsLoadingLabel({ id: 'tt1', type: 'series', ...params }, true).label).toBe(label);
});

test('a synopsis may be cut after a closing quote, and not inside a number', () => {
  expect(sentencePrefixes('"Go." It is 2.5 km?! Far')).toEqual([
    '"Go."',
    '"Go." It is 2.5 km?!',
    '"Go." It is 2.5 km?! Far',
  ]);
});
