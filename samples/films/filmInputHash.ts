import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const INGREDIENTS = ['films', 'library', 'pictures', 'subtitles'];

/** A hash of the code, titles and images that films are made from. Films with another hash are outdated. */
export function filmInputHash(): string {
  const hash = createHash('sha256');
  for (const folder of INGREDIENTS) {
    const path = fileURLToPath(new URL(`../${folder}/`, import.meta.url));
    const entries = readdirSync(path, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    const files = entries.map((entry) => `${entry.parentPath}/${entry.name}`).sort();
    for (const file of files) hash.update(readFileSync(file));
  }
  return hash.digest('hex').slice(0, 12);
}
