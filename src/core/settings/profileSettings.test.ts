import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS, mergeSettings, settingsFrom } from './profileSettings';

test('a profile without stored settings has its own copy of the defaults', () => {
  const fresh = settingsFrom(null);
  expect(fresh).toEqual(DEFAULT_SETTINGS);
  fresh.homeRowOrder.push('changed');
  expect(settingsFrom(null).homeRowOrder).toEqual([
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
  [{ continueWatchingLayout: 'newer' }, { continueWatchingLayout: 'newer' }],
  [
    { subtitleLanguage: 5, autoPlayNext: 'no', badgeRuleset: [] },
    { subtitleLanguage: 'en', autoPlayNext: true, badgeRuleset: null },
  ],
])('the stored settings %j are read as %j', (stored, expected) => {
  const merged = settingsFrom(stored);
  expect(merged).toMatchObject(expected);
  expect(merged).not.toHaveProperty('streamSortMethod');
  expect('mediaServers' in merged).toBe('mediaServers' in stored);
});

test('subtitles from before there were styles keep their look, except for the first default', () => {
  const first = { fontSize: 12, backgroundOpacity: 0, backgroundColor: '#000000' };
  expect(settingsFrom({ subtitleAppearance: first }).subtitleAppearance).toMatchObject({
    fontSize: 17,
    backgroundOpacity: 0.5,
    bottomOffset: 32,
  });
  const own = settingsFrom({ subtitleAppearance: { fontSize: 20 } }).subtitleAppearance;
  expect(own).toMatchObject({ fontSize: 20, lineHeight: 1.4 });
  expect(own).not.toHaveProperty('edgeStyle');
});

test('invalid values are ignored', () => {
  const rules = { version: 1, rules: [], enabled: true };
  const own = { ...settingsFrom(null), subtitleLanguage: 'sv', homeRowOrder: ['continue'], badgeRuleset: rules };
  const nonsense = {
    subtitleLanguage: 5,
    autoPlay: 'yes',
    homeRowOrder: 'continue',
    disabledAddonIds: null,
    mediaServers: {},
    seasonal: { id: 'winter' },
    continueWatchingLayout: 3,
    dolbyVisionHandling: true,
  };
  expect(mergeSettings(own, nonsense)).toEqual(own);
  expect(mergeSettings(own, { badgeRuleset: null, subtitleLanguage: 'de', streamSortMethod: 'addon', own: 1 })).toEqual(
    {
      ...own,
      badgeRuleset: null,
      subtitleLanguage: 'de',
      streamSorting: 'addon',
      own: 1,
    },
  );
});
