import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { forLastToOpen } from './lastToOpen';

const home = mkdtempSync(join(tmpdir(), 'kinzo-last-'));
afterAll(() => rmSync(home, { recursive: true }));

function open(folder: string) {
  const guard = forLastToOpen(folder, () => {
    throw new Error('lost');
  });
  return guard({ read: () => [], write: async () => {}, close: async () => {} });
}

test('who opened the accounts last may write, and everybody while nothing can be noted', async () => {
  const [first, last] = [open(home), open(home)];
  expect(() => first.write([])).toThrow('lost');
  await last.write([]);
  const full = join(home, 'full');
  // No file can be written where a folder is.
  mkdirSync(join(full, 'accounts.owner'), { recursive: true });
  await open(full).write([]);
});
