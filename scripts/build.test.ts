import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { root } from './processes.mjs';

const checkout = mkdtempSync(join(tmpdir(), 'kinzo-build-'));
afterAll(() => rmSync(checkout, { recursive: true, force: true }));

/** A fake bundler. It writes its sources as the page, and fails if they are "too large". */
const BUNDLER = `
  import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
  const page = readFileSync('index.html', 'utf8') + readFileSync('scripts/texts/textIds.mjs', 'utf8');
  const folder = process.argv[2];
  mkdirSync(folder + '/assets', { recursive: true });
  writeFileSync(folder + '/index.html', page);
  writeFileSync(folder + '/assets/page.js', '');
  if (page === 'too large') process.exit(1);
`;

test('a change of any source rebuilds the page, and a failed build or a wrong clock loses none of it', () => {
  for (const part of ['scripts', 'server']) cpSync(join(root, part), join(checkout, part), { recursive: true });
  for (const folder of ['device', 'src']) mkdirSync(join(checkout, folder));
  for (const file of ['dev.html', 'vite.config.ts', 'package-lock.json']) writeFileSync(join(checkout, file), '');
  writeFileSync(join(checkout, 'scripts/bundle.mjs'), BUNDLER);
  const program = `import('./scripts/build.mjs').then(({ buildPage }) => buildPage())`;
  writeFileSync(join(checkout, 'scripts/texts/textIds.mjs'), '');
  const updates = [
    ['index.html', 'yesterday'],
    ['index.html', 'too large'],
    ['index.html', 'yesterday'],
    ['index.html', 'today'],
    ['scripts/texts/textIds.mjs', ' in short'],
  ] as const;
  const pages = updates.map(([file, content]) => {
    writeFileSync(join(checkout, file), content);
    spawnSync(process.execPath, ['-e', program], { cwd: checkout });
    return readFileSync(join(checkout, 'dist/index.html'), 'utf8');
  });
  expect(pages).toEqual(['yesterday', 'yesterday', 'yesterday', 'today', 'today in short']);

  const nextMonth = Date.now() / 1000 + 30 * 24 * 3600;
  utimesSync(join(checkout, 'dist/built-from'), nextMonth, nextMonth);
  writeFileSync(join(checkout, 'index.html'), 'after a wrong clock');
  spawnSync(process.execPath, ['-e', program], { cwd: checkout });
  expect(readdirSync(join(checkout, 'dist/assets'))).toEqual(['page.js']);
});
