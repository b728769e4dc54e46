// Builds the page, unless the last build was made from the very same files.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, runProgram } from './processes.mjs';

/** A page that was opened before a new build still asks for the old one's files as its user moves on. */
const OLD_FILES_STAY_MS = 14 * 24 * 3600 * 1000;

/** By their contents: in an unpacked archive or an image the same files have other times. */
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
  // The page shares the shapes of its messages with the companion.
  const wires = readdirSync(join(root, 'device'), { recursive: true }).filter((name) => name.endsWith('wire.ts'));
  for (const name of wires.sort()) visit(`device/${name}`);
  const sources = ['src', 'index.html', 'dev.html', 'vite.config.ts', 'scripts/bundling', 'scripts/texts'];
  for (const name of [...sources, 'package-lock.json']) visit(name);
  return hash.digest('hex');
}

/** The addresses of the files of a served page, by the names that the bundler had for them. */
export async function builtFiles(app) {
  const response = await fetch(`${app}/.vite/manifest.json`);
  return new Map(Object.values(await response.json()).map(({ name, file }) => [name, `${app}/${file}`]));
}

/** Only a whole build takes the place of the one before: a full disk or a power cut leaves that to whoever goes back. */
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
  // Folders come before what is in them, and "assets" before the page that asks for them.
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
  // The files that this build replaces may be months old, and in use until now.
  const lastBuiltAt = existsSync(mark) ? statSync(mark).mtimeMs : Date.now();
  await bundleInto(outDir, mark);
  const assets = join(outDir, 'assets');
  for (const name of readdirSync(assets)) {
    if (statSync(join(assets, name)).mtimeMs < lastBuiltAt - OLD_FILES_STAY_MS) rmSync(join(assets, name));
  }
  writeFileSync(mark, now);
}
