import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const INGREDIENTS = ['films', 'library', 'pictures', 'subtitles'];

/** Names all that films are made from: code, titles and pictures. Films of another recipe are out of date. */
export function recipe(): string {
  const hash = createHash('sha256');
  for (const folder of INGREDIENTS) {
    const path = fileURLToPath(new URL(`../${folder}/`, import.meta.url));
    const entries = readdirSync(path, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    const files = entries.map((entry) => `${entry.parentPath}/${entry.name}`).sort();
    for (const file of files) hash.update(readFileSync(file));
  }
  return hash.digest('hex').slice(0, 12);
}
