import { expect, test } from 'vitest';
import { streamMatchesCurrentSource } from './sourceIdentity';

const HASH = `${'0'.repeat(39)}1`;

test.each([
  [{ url: 'http://a/1' }, true],
  [{ infoHash: HASH }, true],
  [{ infoHash: HASH, fileIdx: 3 }, false],
  [{ behaviorHints: { filename: 'The%20Film+2020' } }, true],
  [{ url: 'http://a/2', title: 'The Film' }, false],
])('%j is the source that plays: %s', (stream, expected) => {
  expect(streamMatchesCurrentSource(stream, 'http://a/1', HASH, 2, 'the.film.2020')).toBe(expected);
});

test('releases with names in other scripts are distinguished', () => {
  const [dubbed, subtitled] = ['Фильм Дубляж 1080p', 'فيلم مترجم 1080p'].map((title) => ({ title }));
  const plays = (stream: object) => streamMatchesCurrentSource(stream, null, null, null, 'фильм.дубляж.1080p');
  expect([dubbed, subtitled].map((stream) => plays(stream!))).toEqual([true, false]);
});
