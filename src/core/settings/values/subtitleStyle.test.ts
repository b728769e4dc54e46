/*
 * Covers the style normaliser, the layout calculation and the small helpers for editors. The
 * expected styles list just the differences from the default style, so a row with an empty object
 * means that nothing usable was stored.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_SUBTITLE_STYLE,
  formatSubtitlePercent,
  normalizeSubtitleStyle,
  readSubtitleLayout,
  SUBTITLE_SIZE_RANGE,
  snapSubtitleValue,
  subtitleLayout,
  subtitleRgba,
  subtitleSizeSliderMin,
} from './subtitleStyle';

// `textShadow` wins over `shadowEnabled`, an opacity without a background style selects `box` or
// `none`, and three-digit colours and numbers stored as text are rejected.
test.each([
  [7, {}],
  [[], {}],
  [{ textShadow: false, shadowEnabled: true }, { edgeStyle: 'none' }],
  [{ backgroundOpacity: 0.3 }, { backgroundStyle: 'box', backgroundOpacity: 0.3 }],
  [{ backgroundOpacity: 0 }, { backgroundOpacity: 0 }],
  [{ backgroundOpacity: 7 }, { backgroundStyle: 'box', backgroundOpacity: 1 }],
  [{ textColor: '#ffcc00aa' }, { textColor: '#FFCC00' }],
  [{ textColor: '#FFF', color: '#00ff00' }, { textColor: '#00FF00' }],
  [
    { textOpacity: 0.1, lineHeight: 5, fontFamily: ' ' },
    { textOpacity: 0.25, lineHeight: 3 },
  ],
  [{ lineHeight: '1.5', fontFamily: "'Noto Sans', serif" }, { fontFamily: "'Noto Sans', serif" }],
])('completes the stored style %j', (stored, expected) => {
  expect(normalizeSubtitleStyle(stored)).toEqual({ ...DEFAULT_SUBTITLE_STYLE, ...expected });
});

test('font size and position on a screen', () => {
  // 0.0533 × 411 is 21.91, and the default gap of 8 % is 32.88.
  expect(subtitleLayout({ screenHeightPx: 411, screen: 'phone' })).toEqual({ fontPx: 21.91, bottomPx: 32.88 });
  expect(subtitleLayout({ screenHeightPx: 0, screen: 'phone', safeBottomPx: 20 })).toEqual({ fontPx: 0, bottomPx: 20 });
  expect(readSubtitleLayout({ sizePercent: 300, positionPercent: -4 })).toEqual({
    sizePercent: 200,
    positionPercent: 0,
  });
  expect(readSubtitleLayout({ sizePercent: 100 })).toBeUndefined();
});

test('values, labels and colours in the editors', () => {
  // 52.5 lies halfway between two steps and rounds up to 55.
  expect([52, 52.5, 201, 'x'].map((value) => snapSubtitleValue(value, SUBTITLE_SIZE_RANGE))).toEqual([50, 55, 200, 50]);
  // 37 is rounded down to a step, 10 is raised to the floor of 25, and 80 needs no lower minimum.
  expect([37, 10, 80].map(subtitleSizeSliderMin)).toEqual([35, 25, 50]);
  expect([7.96, 12.5].map(formatSubtitlePercent)).toEqual(['8%', '12.5%']);
  expect([subtitleRgba('#FFFFFF', 0.5), subtitleRgba(null, 'x')]).toEqual([
    'rgba(255, 255, 255, 0.5)',
    'rgba(0, 0, 0, 1)',
  ]);
});
