import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { freeSpace } from './freeSpace';

test.runIf(existsSync('/proc/self'))('a disk that reports no size has space', async () => {
  expect(await freeSpace('/proc')).toBe(Number.POSITIVE_INFINITY);
  expect(await freeSpace('.')).toBeLessThan(Number.POSITIVE_INFINITY);
});
