import { expect, test } from 'vitest';
import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { type ContinueEntry, continueCardData, continueCardSize } from './continueCardData';
import { type ContinueCardInput, isSameCard } from './isSameCard';

const entry = (info: Partial<ContinueEntry>): ContinueEntry => ({ imdbId: 'tt1234567', watchedAt: '', ...info });

test.each<[Partial<ContinueEntry>, object]>([
  [
    { progress: 150, duration: 3600 },
    { progress: 100, subline: '1m left' },
  ],
  [
    { progress: -5, title: ' ' },
    { progress: 0, subline: null, title: 'Unknown title' },
  ],
  [{ progress: 50, duration: 0, runtimeSeconds: 2700 }, { subline: '23m left' }],
  [{ progress: 42, duration: 0 }, { subline: '42% watched' }],
  [
    { season: 1, episode: 8, progress: 99, duration: 3600 },
    { displaySeason: 1, displayEpisode: 8 },
  ],
  [
    { season: 1, episode: 8, progress: 99, duration: 3600, isNextUp: true, nextSeason: 2, nextEpisode: 1 },
    { isNextUp: true, displaySeason: 2, displayEpisode: 1, progress: 0, subline: null },
  ],
  [{ imdbId: '' }, { imdbId: undefined, backdropUri: undefined, posterUri: undefined }],
])('the card of %j', (info, shown) => {
  expect(continueCardData(entry(info))).toMatchObject(shown);
});

test('card sizes depend on the window', () => {
  const sizes = (width: number, isTablet: boolean) =>
    (['default', 'horizontal-poster', 'horizontal-backdrop'] as const).map((layout) => {
      const size = continueCardSize(layout, {
        width,
        isTablet,
        gridCardWidth: () => 165.85,
      } as unknown as ResponsiveLayout);
      return `${size.width} x ${size.height}`;
    });
  expect(sizes(390, false)).toEqual(['117 x 176', '281 x 116', '242 x 136']);
  expect(sizes(1280, true)).toEqual(['166 x 249', '360 x 116', '340 x 190']);
});

test('only a card whose entry changed renders again', () => {
  const card = (info: Partial<ContinueEntry>, newEpisodeCount = 2): ContinueCardInput => ({
    entry: entry({ progress: 10, ...info }),
    layout: 'default',
    size: { width: 100, height: 150 },
    summary: { newEpisodeCount, isRecent: true },
    isDownloaded: false,
    onPress,
    onLongPress: undefined,
  });
  const onPress = () => {};
  expect(isSameCard(card({}), card({}))).toBe(true);
  expect(isSameCard(card({}), card({ progress: 11 }))).toBe(false);
  expect(isSameCard(card({}), card({ title: 'Known now' }))).toBe(false);
  expect(isSameCard(card({}), card({}, 3))).toBe(false);
});
