import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const createSheet = vi.hoisted(() => vi.fn((styles: unknown) => styles));
const device = vi.hoisted(() => ({
  screen: { width: 393, height: 852 },
  changed: () => {},
  requests: [] as string[],
}));

vi.mock('react-native', () => ({ StyleSheet: { create: createSheet }, useWindowDimensions: vi.fn() }));
vi.mock('#/platform/device/screen', () => ({
  screenSize: () => device.screen,
  onScreenChange(listener: () => void) {
    device.changed = listener;
    return () => {};
  },
  async requestOrientation(requested: string) {
    device.requests.push(requested);
    throw new Error('a desktop does not turn');
  },
}));

/** Reloads the modules, as if the app started on a screen of this size. */
async function startOn(width: number, height: number) {
  device.screen = { width, height };
  vi.resetModules();
  const { StyleSheet } = await import('react-native');
  Object.assign(StyleSheet, { create: createSheet });
  return {
    StyleSheet,
    ...(await import('./tabletUiScale')),
    ...(await import('./useResponsiveLayout')),
    ...(await import('./deviceOrientation')),
  };
}

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  device.requests = [];
});
afterEach(() => vi.restoreAllMocks());

test.each([
  [599, 1],
  [600, 1.14],
  [839, 1.14],
  [840, 1.22],
])('a screen with a shorter side of %i scales by %f', async (side, scale) => {
  expect((await startOn(1280, side)).TABLET_UI_SCALE).toBe(scale);
});

test('on a tablet the style-sheet factory scales text and spacing alone', async () => {
  const { StyleSheet } = await startOn(800, 1280);
  const sheet = StyleSheet.create({
    text: { fontSize: 15, paddingTop: 72, width: 40, paddingLeft: '10%', marginTop: -25, borderRadius: 14 },
    none: undefined as never,
  });
  expect(sheet).toEqual({
    text: { fontSize: 17, paddingTop: 82, width: 40, paddingLeft: '10%', marginTop: -28, borderRadius: 14 },
    none: undefined,
  });
});

test('on a phone the style-sheet factory is unchanged', async () => {
  expect((await startOn(393, 852)).StyleSheet.create).toBe(createSheet);
});

test.each([
  [393, 852, 3, 393],
  [852, 393, 7, 852],
  [915, 412, 7, 915],
  [1280, 593, 7, 1100],
  [599, 900, 3, 599],
  [800, 1280, 4, 800],
  [1280, 800, 6, 1100],
  [1024, 768, 5, 1024],
  [1400, 800, 7, 1400],
  [2000, 600, 8, 1700],
])('a window of %i x %i has %i columns in %i', async (width, height, columns, contentMaxWidth) => {
  const { responsiveLayout } = await startOn(393, 852);
  expect(responsiveLayout(width, height)).toMatchObject({ columns, contentMaxWidth });
});

test('grid cards fill the content column with scaled spacing', async () => {
  expect((await startOn(393, 852)).responsiveLayout(393, 852).gridCardWidth(16, 12)).toBeCloseTo(112.33, 2);
  expect((await startOn(1280, 800)).responsiveLayout(1280, 800).gridCardWidth(16, 12)).toBeCloseTo(165.85, 2);
});

test('unfolding a phone unlocks its orientation, but not during playback', async () => {
  const { applyBaseOrientation, lockPlayerOrientation, watchDeviceClass } = await startOn(393, 852);
  watchDeviceClass();
  await applyBaseOrientation();
  device.screen = { width: 800, height: 900 };
  device.changed();
  device.changed();
  expect(device.requests).toEqual(['portrait', 'free']);
  await lockPlayerOrientation();
  device.screen = { width: 393, height: 852 };
  device.changed();
  expect(device.requests).toEqual(['portrait', 'free', 'landscape']);
  await applyBaseOrientation();
  expect(device.requests.at(-1)).toBe('portrait');
});
