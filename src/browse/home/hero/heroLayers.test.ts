import { expect, test } from 'vitest';
import { heroGeometry, heroLayerIndices, heroLayerStyle, heroRelease, OUTGOING_SCALE, slideAt } from './heroLayers';

test('mounts the active slide, the next, the last one for a while, and the previous one during a drag', () => {
  expect(heroLayerIndices(0, 0)).toEqual([]);
  expect(heroLayerIndices(1, 0, { dragging: true })).toEqual([0]);
  expect(heroLayerIndices(5, 4, { trail: 3 })).toEqual([0, 3, 4]);
  expect(heroLayerIndices(5, 0, { trail: 7, dragging: true })).toEqual([0, 1, 4]);
});

test('at every position one opaque image covers the banner, and at most two are visible', () => {
  for (let position = -6; position <= 6; position += 0.05) {
    const looks = [0, 1, 2, 3].map((slide) => heroLayerStyle(slide, position, 4));
    expect(Math.max(...looks.map(({ opacity }) => opacity))).toBeCloseTo(1);
    expect(looks.filter(({ opacity }) => opacity > 0.001).length).toBeLessThanOrEqual(2);
  }
  expect([slideAt(2.5, 4), slideAt(-2.5, 4), slideAt(9, 4)]).toEqual([3, 2, 1]);
});

test('an image one slide away still covers the banner', () => {
  const { height, overscanX, overscanY, drift } = heroGeometry(412, 915);
  expect((206 + overscanX) * OUTGOING_SCALE - drift).toBeGreaterThanOrEqual(206);
  expect((height / 2 + overscanY) * OUTGOING_SCALE).toBeGreaterThanOrEqual(height / 2);
});

test.each([
  ['a short slow drag springs back', 3, 3.25, 100, 3, false],
  ['a long drag changes the slide', 3, 3.35, 0, 4, true],
  ['a flick follows the drag', 3, 2.9, -900, 2, true],
  ['a flick without a drag follows its speed', 3, 3, -900, 4, true],
  ['a drag that interrupts an animation starts from the nearest slide', 3.6, 3.7, 0, 4, false],
])('%s', (_, start, position, speed, target, counts) => {
  expect(heroRelease(start, position, speed)).toEqual({ target, counts });
});
