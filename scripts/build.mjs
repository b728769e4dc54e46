// Builds the page, unless its sources are the same as in the last build.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, runProgram } from './processes.mjs';

/** Pages that were opened before a new build still load files of the old one. */
const KEEP_OLD_FILES_MS = 14 * 24 * 3600 * 1000;

/** Hash of the source files. Ignores modification times, which differ in an unpacked archive or a container image. */
function fingerprint() {
  const hash = createHash('sha256').update(`${process.env.KINZO_DEV_PAGES} ${process.env.VITE_I18N_DEV}`);
  const visit = (name) => {
    const path = join(root, name);
    if (statSync(path).isDirectory()) for (const inner of readdirSync(path).sort()) visit(`${name}/${inner}`);
    else if (!name.endsWith('.test.ts')) {
      const content = readFileSync(path);
      hash.update(`${name} ${content.length}\n`).update(content);
    }
  };
  // Includes the companion's message types, since the page imports them.
  const wires = readdirSync(join(root, 'device'), { recursive: true }).filter((name) => name.endsWith('wire.ts'));
  for (const name of wires.sort()) visit(`device/${name}`);
  const sources = ['src', 'index.html', 'dev.html', 'vite.config.ts', 'scripts/bundling', 'scripts/texts'];
  for (const name of [...sources, 'package-lock.json']) visit(name);
  return hash.digest('hex');
}

/** URLs of a served page's files, by chunk name. */
export async function fetchChunkUrls(app) {
  const response = await fetch(`${app}/.vite/manifest.json`);
  return new Map(Object.values(await response.json()).map(({ name, file }) => [name, `${app}/${file}`]));
}

/** Replaces the last build only with a complete one, so that it survives a full disk or a power failure. */
async function bundleInto(outDir, mark) {
  const fresh = join(outDir, 'next');
  const removeFresh = () => rmSync(fresh, { recursive: true, force: true });
  removeFresh();
  const status = await runProgram(process.execPath, [join(root, 'scripts', 'bundle.mjs'), fresh], {
    endsAtOnce: true,
  });
  if (status !== 0) {
    removeFresh();
    throw new Error('The lines above say why.');
  }
  rmSync(mark, { force: true });
  // Sorted, so that folders come before their files, and "assets" before the page that loads them.
  for (const name of readdirSync(fresh, { recursive: true }).sort()) {
    if (statSync(join(fresh, name)).isDirectory()) mkdirSync(join(outDir, name), { recursive: true });
    else renameSync(join(fresh, name), join(outDir, name));
  }
  removeFresh();
}

export async function buildPage(outDir = join(root, 'dist'), onBuild = () => {}) {
  const mark = join(outDir, 'built-from');
  const now = fingerprint();
  if (existsSync(mark) && readFileSync(mark, 'utf8') === now) return;
  onBuild();
  // Measures the files' age at the last build, not now. This keeps all files of that build, since pages that are still
  // open may need them.
  const lastBuiltAt = existsSync(mark) ? statSync(mark).mtimeMs : Infinity;
  await bundleInto(outDir, mark);
  // The last build's date is in the future if the clock was wrong.
  const keptSince = Math.min(lastBuiltAt, Date.now()) - KEEP_OLD_FILES_MS;
  const assets = join(outDir, 'assets');
  for (const name of readdirSync(assets)) {
    if (statSync(join(assets, name)).mtimeMs < keptSince) rmSync(join(assets, name));
  }
  writeFileSync(mark, now);
}
