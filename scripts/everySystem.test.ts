// What can't be run here: Kinzo on Windows and macOS.
import { mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { findProgram } from '../server/findProgram.mjs';
import { pipeFor } from '../server/keeper';
import { root } from './prepare.mjs';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'kinzo-systems-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test('no two modules are one on a disk that ignores case', () => {
  const files = readdirSync(join(root, 'src'), { recursive: true, encoding: 'utf8' }).map((path) => parse(path));
  const modules = files.filter(({ ext }) => /^\.tsx?$/.test(ext)).map(({ dir, name }) => join(dir, name));
  const names = [...new Set(modules)].map((path) => path.toLowerCase());
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
});

test('on Windows, programs are .exe files, and those who share a folder meet at a pipe', () => {
  vi.stubEnv('PATH', home);
  vi.stubEnv('FFMPEG', '');
  const { platform } = process;
  try {
    Object.defineProperty(process, 'platform', { value: 'win32' });
    writeFileSync(join(home, 'ffmpeg'), '');
    expect(findProgram('ffmpeg')).toBeNull();
    writeFileSync(join(home, 'ffmpeg.exe'), '');
    expect(findProgram('ffmpeg')).toBe(join(home, 'ffmpeg.exe'));
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
    vi.unstubAllEnvs();
  }
  expect(pipeFor(home, 'accounts')).toMatch(/^\\\\\.\\pipe\\kinzo-[0-9a-f]{32}-accounts$/);
  expect(pipeFor(`${home}/../${home.split('/').at(-1)}`, 'accounts')).toBe(pipeFor(home, 'accounts'));
});
