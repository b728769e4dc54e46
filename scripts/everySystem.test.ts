// Simulates Windows and macOS, where the tests don't run.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { pipeFor } from '../server/dataLock';
import { findProgram } from '../server/findProgram.mjs';
import { root } from './prepare.mjs';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'kinzo-systems-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test('no two modules have the same name on a case-insensitive disk', () => {
  const files = readdirSync(join(root, 'src'), { recursive: true, encoding: 'utf8' }).map((path) => parse(path));
  const modules = files.filter(({ ext }) => /^\.tsx?$/.test(ext)).map(({ dir, name }) => join(dir, name));
  const names = [...new Set(modules)].map((path) => path.toLowerCase());
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
});

test('the start finds its chunks when the current path differs from the real one', () => {
  const entered = join(home, 'Entered');
  symlinkSync(root, entered, 'junction');
  const program = `
    const { preloadStart } = await import(${JSON.stringify(pathToFileURL(join(entered, 'scripts/bundling/startChunks.ts')))});
    const { readdirSync } = await import('node:fs');
    const files = readdirSync('src', { recursive: true }).map((path) => path.replaceAll('\\\\', '/'));
    const chunk = (path) => ({ type: 'chunk', fileName: path, facadeModuleId: ${JSON.stringify(root)} + '/src/' + path, imports: [] });
    const bundle = Object.fromEntries(files.map((path) => [path, chunk(path)]));
    const links = preloadStart().transformIndexHtml.handler('', { bundle, filename: 'index.html' });
    console.log(links.map(({ attrs }) => attrs.href).join(' '));`;
  // The symbolic link simulates a path in another case. Node never corrects the case of a path, and with these flags it
  // doesn't resolve the link either.
  const flags = ['--preserve-symlinks', '--preserve-symlinks-main', '--import', 'tsx', '--input-type=module'];
  const said = execFileSync(process.execPath, [...flags, '-e', program], { cwd: root, encoding: 'utf8' });
  expect(said.split(' ')).toContain('/app/libraries.ts');
});

test('on Windows, programs are .exe files, and processes with the same folder share a named pipe', () => {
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
