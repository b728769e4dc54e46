// Builds the page, unless the last build was made from the very same files.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './prepare.mjs';

function fingerprint() {
  const hash = createHash('sha256');
  const visit = (path) => {
    const facts = statSync(path);
    if (facts.isDirectory()) for (const name of readdirSync(path).sort()) visit(join(path, name));
    else if (!path.endsWith('.test.ts')) hash.update(`${path} ${facts.size} ${facts.mtimeMs}\n`);
  };
  for (const name of ['src', 'index.html', 'vite.config.ts', 'package-lock.json']) visit(join(root, name));
  return hash.digest('hex');
}

export async function buildPage(outDir = join(root, 'dist')) {
  const mark = join(outDir, 'built-from');
  const now = fingerprint();
  if (existsSync(mark) && readFileSync(mark, 'utf8') === now) return;
  const { build } = await import('vite');
  await build({ root, logLevel: 'warn', build: { outDir } });
  writeFileSync(mark, now);
}
