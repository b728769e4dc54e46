import { expect, test } from 'vitest';
import { CURATED, formatKey, parseKey, resolveCurrentsKey } from './currentsAvatars';
import { STOCK_AVATARS } from './stockAvatars';

test.each([
  ['kz1:tide:rose:deep', 'kz1:sleepy:rose:deep'],
  ['kz1:bloom:ember:bloom', 'kz1:joy:ember:bloom'],
  ['kz1:happy:cyan', null],
  ['kz1:happy:cyan:still:x', null],
  ['KZ1:happy:cyan:still', null],
  ['kz1:Happy:cyan:still', null],
  ['kz1:happy:teal:still', null],
  ['kz1:toString:cyan:still', null],
])('the key %s reads as %s', (key, expected) => {
  const parsed = parseKey(key);
  expect(parsed && formatKey(parsed)).toBe(expected);
});

test.each([
  ['', 0],
  [undefined, 0],
  ['abc', 24],
  ['a', 7],
])('the unknown value "%s" always gives the same avatar', (value, index) => {
  expect(resolveCurrentsKey(value)).toBe(CURATED[index]);
});

test('the stock avatars differ, and the first is the happy one', () => {
  expect(new Set(STOCK_AVATARS.map(({ id }) => id)).size).toBe(30);
  expect(STOCK_AVATARS[0]).toEqual({
    id: 'kz1:happy:cyan:still',
    gradient: ['#00E5FF', '#0069E0'],
    emoji: '👤',
    label: 'Happy',
  });
});
