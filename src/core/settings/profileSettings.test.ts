import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS, mergeWithDefaults } from './profileSettings';

test('a profile without a record has the defaults, in a copy of its own', () => {
  const fresh = mergeWithDefaults(null);
  expect(fresh).toEqual(DEFAULT_SETTINGS);
  fresh.homeRowOrder.push('changed');
  expect(mergeWithDefaults(null).homeRowOrder).toEqual([
    'continue',
    'popularMovies',
    'popularSeries',
    'topMovies',
    'topSeries',
  ]);
});

test.each([
  [{}, { homeRowOrder: [], streamSorting: 'quality', videoPlayerEngine: 'auto' }],
  [{ videoPlayerEngine: 'vlc' }, { videoPlayerEngine: 'auto' }],
  [{ videoPlayerEngine: 'mpv' }, { videoPlayerEngine: 'mpv' }],
  [{ streamSortMethod: 'addon' }, { streamSorting: 'addon' }],
  [{ streamSortMethod: 'addon', streamSorting: 'quality' }, { streamSorting: 'quality' }],
  [{ maxFileSizeGb: 12 }, { maxFileSizeGb: 0 }],
  [{ maxFileSizeGb: '10' }, { maxFileSizeGb: 0 }],
  [{ maxFileSizeGb: 10 }, { maxFileSizeGb: 10 }],
  [{ homeRowOrder: ['continue', '', 'continue', 7, 'topMovies'] }, { homeRowOrder: ['continue', 'topMovies'] }],
  [{ showRatingsOnPosters: 'false' }, { showRatingsOnPosters: true }],
  [{ showRatingsOnPosters: false }, { showRatingsOnPosters: false }],
  [{ secondarySubtitleLanguage: ' de ' }, { secondarySubtitleLanguage: 'de' }],
  [{ useExternalPlayerForUnsupported: true }, { useExternalPlayerForUnsupported: false }],
  [{ mediaServers: [] }, { mediaServers: [] }],
  [{ ofANewerVersion: [1] }, { ofANewerVersion: [1] }],
])('a stored %j reads as %j', (stored, expected) => {
  const merged = mergeWithDefaults(stored);
  expect(merged).toMatchObject(expected);
  expect(merged).not.toHaveProperty('streamSortMethod');
  expect('mediaServers' in merged).toBe('mediaServers' in stored);
});

test('a record from before there were subtitle styles keeps its look, but not the first default', () => {
  const first = { fontSize: 12, backgroundOpacity: 0, backgroundColor: '#000000' };
  expect(mergeWithDefaults({ subtitleAppearance: first }).subtitleAppearance).toMatchObject({
    fontSize: 17,
    backgroundOpacity: 0.5,
    bottomOffset: 32,
  });
  const own = mergeWithDefaults({ subtitleAppearance: { fontSize: 20 } }).subtitleAppearance;
  expect(own).toMatchObject({ fontSize: 20, lineHeight: 1.4 });
  expect(own).not.toHaveProperty('edgeStyle');
});
