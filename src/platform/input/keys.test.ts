import { expect, test } from 'vitest';
import { keyName } from './keys';

test.each([
  ['F', 'KeyF', 'f'],
  ['а', 'KeyF', 'f'],
  ['٥', 'Digit5', '5'],
  ['q', 'KeyA', 'q'],
  ['ö', 'Semicolon', 'ö'],
  ['ArrowLeft', 'ArrowLeft', 'ArrowLeft'],
])('"%s" at %s goes by "%s"', (key, code, name) => {
  expect(keyName({ key, code })).toBe(name);
});
