import { afterEach, expect, test, vi } from 'vitest';
import { nativeModules } from '#/platform/device/nativeModules';
import { openTrailer, playVideoSiteId, trailerMode } from './trailerLauncher';

afterEach(() => {
  delete nativeModules.KinzoTrailer;
});

test('without the module nothing plays', async () => {
  expect(await trailerMode()).toBe('none');
  expect(await playVideoSiteId('abcdef')).toBe(false);
});

test('passes only valid ids to the video site, and returns false if the video did not open', async () => {
  const openYouTube = vi.fn(async (_key: string) => {});
  nativeModules.KinzoTrailer = { getMode: () => 'youtube', openYouTube };
  for (const id of ['abcde', 'a'.repeat(21), 'abc.def']) expect(await playVideoSiteId(id)).toBe(false);
  expect(await playVideoSiteId(' abc_D-1 ')).toBe(true);
  expect(openYouTube.mock.calls).toEqual([['abc_D-1']]);

  openYouTube.mockRejectedValue(new Error('blocked'));
  expect(await playVideoSiteId('abcdef')).toBe(false);
  expect(await openTrailer('youtube', ['abcdef'], 'abcdef')).toEqual([]);
});

test('returns the trailers that the in-app player refused', async () => {
  nativeModules.KinzoTrailer = { getMode: () => 'player', open: async (keys) => keys.slice(-1), openYouTube: vi.fn() };
  expect(await openTrailer('player', ['one', 'two'], 'one')).toEqual(['two']);
  expect(await playVideoSiteId('abcdef')).toBe(false);
});
