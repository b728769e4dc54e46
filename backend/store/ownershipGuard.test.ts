import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { guardOwnership } from './ownershipGuard';

const home = mkdtempSync(join(tmpdir(), 'kinzo-last-'));
afterAll(() => rmSync(home, { recursive: true }));

function open(folder: string) {
  const guard = guardOwnership(folder, () => {
    throw new Error('lost');
  });
  return guard({ read: () => [], write: async () => {}, close: async () => {} });
}

test('only the last process to open the accounts may write, or all if the owner file cannot be written', async () => {
  const [first, last] = [open(home), open(home)];
  expect(() => first.write([])).toThrow('lost');
  await last.write([]);
  // Another computer may run another version of Kinzo, so the file keeps its name.
  writeFileSync(join(home, 'accounts.keeper'), 'another computer');
  expect(() => last.write([])).toThrow('lost');
  const full = join(home, 'full');
  // A folder with the name of the owner file makes writing it fail.
  mkdirSync(join(full, 'accounts.keeper'), { recursive: true });
  await open(full).write([]);
});
