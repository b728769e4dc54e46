/*
 * Checks the mascot catalogue and the path from a stored value to drawn layers. The first tests
 * guard rules of the catalogue data that the types cannot express, the middle ones cover key
 * parsing, conversion of older keys and the fallback to the default avatar, and the last one pins
 * the opacity arithmetic of `planLayers`.
 */
import { expect, test } from 'vitest';
import { message } from '#/i18n/messages';
import {
  DORBY_CATALOG,
  DORBY_GROUPS,
  displayAvatarKey,
  dorbyIcon,
  dorbyIconsByGroup,
  dorbyLabel,
  iconId,
  KZ1_MOOD,
  lookupDorby,
  parseDorbyKey,
  randomFreeDorbyKey,
} from './dorbyAvatars';
import { dorbyPlan, planLayers } from './dorbyPlan';

const STOCK = 'kz2:classic:happy:cyan';

test('every icon is in a group, has a unique id and valid paths and colours', () => {
  const { icons } = DORBY_CATALOG;
  // Icons are looked up through a `Map` keyed by this id, where a duplicate would silently replace
  // the earlier icon.
  expect(new Set(icons.map(iconId)).size).toBe(icons.length);
  // `toEqual` compares order too, so the catalogue must list its icons group by group, in the
  // order of `DORBY_GROUPS`. An icon with an unknown group would be missing on the left.
  expect(DORBY_GROUPS.flatMap(({ id }) => dorbyIconsByGroup(id))).toEqual(icons);
  for (const icon of icons) {
    expect(icon.paths.filter((d) => !/^M[-\d. MLCQAZ]+Z$/.test(d))).toEqual([]);
    const fills = new Set(icon.colors.flatMap((color) => color.fills));
    const texts = [...fills].flatMap((fill) => (typeof fill === 'string' ? fill : fill.stops.map(([, text]) => text)));
    // Also catches a misspelt colour role: `iconOf` passes unknown names through unchanged, and
    // they fail this pattern.
    expect(texts.filter((text) => !/^#([\dA-F]{2}){3,4}$/.test(text))).toEqual([]);
  }
});

test('every mood of the older set exists in each of its colours', () => {
  // Conversion of an older key falls back to cyan when a colour is missing, so a gap here would
  // change stored avatars without an error.
  const olderColors = 'cyan azure violet rose ember citrus mint lime coral frost'.split(' ');
  for (const mood of Object.values(KZ1_MOOD)) {
    expect(dorbyIcon('classic', mood)?.colors.map(({ id }) => id)).toEqual(expect.arrayContaining(olderColors));
  }
});

// Only the form counts: 24 characters pass although no such colour exists, and 25 exceed the
// limit.
test.each([
  [STOCK, true],
  ['kz2:Classic:happy:cyan', false],
  ['kz2:classic:happy', false],
  ['kz2:classic:happy:cyan:x', false],
  ['kz2:classic::cyan', false],
  [`kz2:classic:happy:${'c'.repeat(24)}`, true],
  [`kz2:classic:happy:${'c'.repeat(25)}`, false],
  ['kz2:classic:happy:cyan\n', false],
  [undefined, false],
])('%j has the form of a key: %s', (value, expected) => {
  expect(parseDorbyKey(value) !== null).toBe(expected);
});

// A value starting with "kz2:" is passed on unchanged, even if malformed. Null means that the
// mascot cannot represent the value.
test.each([
  ['kz2:zzz', 'kz2:zzz'],
  ['kz1:happy:cyan:still', STOCK],
  ['kz1:tide:rose:deep', 'kz2:classic:calm:rose'],
  ['kz1:vibe:frost:still', 'kz2:classic:joy:frost'],
  ['kz1:happy:cyan:nowhere', null],
  [undefined, null],
  ['🦊', null],
])('the stored value %j is drawn as %j', (value, expected) => {
  expect(displayAvatarKey(value)).toBe(expected);
});

test('an unknown key gives the default avatar', () => {
  expect(lookupDorby('kz2:classic:happy:plum')).toBeNull();
  expect(dorbyPlan('kz2:classic:happy:plum').key).toBe(STOCK);
  expect(dorbyLabel('kz2:nothing:here:atall')).toBe('Happy, Cyan');
});

test('a random key can be the first and the last avatar', () => {
  const last = DORBY_CATALOG.icons.at(-1)!;
  expect(randomFreeDorbyKey(() => 0)).toBe(STOCK);
  // `Math.random` stays below 1, but a supplied function may return it. The index would then equal
  // the length, so it is clamped to the last key.
  expect(randomFreeDorbyKey(() => 1)).toBe(`kz2:${iconId(last)}:${last.colors.at(-1)!.id}`);
});

test('opacity includes the alpha of a colour, and gradients keep their index without the background', () => {
  const color = {
    id: 'c',
    label: message('Cyan'),
    swatch: '#000000',
    fills: ['#000000', '#FFFFFF80', { t: 'r', cx: 1, cy: 2, r: 3, stops: [[0, '#FFFFFF29']] }] as const,
    op: [1, 0.5],
  };
  const icon = {
    style: 's',
    mood: 'm',
    label: message('Happy'),
    group: '',
    bg: 1,
    paths: ['M0 0Z', 'M1 1Z', 'M2 2Z'],
    colors: [color],
  };
  // Alpha 80 is 128 / 255, and times 0.5 that rounds to 0.251. Stop opacities stay unrounded, and
  // the missing third `op` counts as 1.
  expect(planLayers(icon, color, true)).toEqual([
    { index: 1, d: 'M1 1Z', paint: { kind: 'solid', color: '#FFFFFF' }, opacity: 0.251 },
    {
      index: 2,
      d: 'M2 2Z',
      paint: {
        kind: 'radial',
        index: 2,
        cx: 1,
        cy: 2,
        r: 3,
        stops: [{ offset: 0, color: '#FFFFFF', opacity: 41 / 255 }],
      },
      opacity: 1,
    },
  ]);
});
