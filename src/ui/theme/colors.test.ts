/*
 * Pins exact colours that `buildColors` derives from real palettes, so editing those palettes or a
 * mixing weight means updating the values here.
 */
import { expect, test } from 'vitest';
import { buildColors } from './colors';
import { THEME_CATALOG } from './palettes';
import { isThemeId, normalizeThemeId } from './themeIds';

test('colour roles follow the palette, halves rounded up', () => {
  // The red of `buttonSlate` is 255 * 0.07 + 5 * 0.93 = 22.5, which rounds to 23, or 17 in hex.
  expect(buildColors(THEME_CATALOG.nimbo)).toMatchObject({
    iconInactive: '#737579',
    buttonSlate: '#171920',
    playerPanelSurface: '#0c1722',
    playerPanelGradientTop: '#0b202b',
    primaryMuted: 'rgba(0, 229, 255, 0.12)',
    borderHover: 'rgba(123, 239, 255, 0.34)',
  });
  expect(buildColors(THEME_CATALOG.graphite)).toMatchObject({ iconInactive: '#767678', buttonSlate: '#1b1c1f' });
  expect(buildColors(THEME_CATALOG.ember)).toMatchObject({ iconInactive: '#7b7574', buttonSlate: '#241917' });
});

test('a theme is identified by its id, not by its name', () => {
  // "Nebula" is the name shown for `prism`, and "Nimbo" fails on its capital letter alone.
  expect(['prism', 'Nebula', 'Nimbo', '', 7, null].map(isThemeId)).toEqual([true, false, false, false, false, false]);
  expect(normalizeThemeId('gilded')).toBe('gilded');
  expect(normalizeThemeId('Gold')).toBe('nimbo');
  expect(THEME_CATALOG.gilded.name).toBe('Gold');
});
