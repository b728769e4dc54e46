// The English texts: npm run text -- <room> "<text>" adds one to src/i18n/en/<room>.json and prints its id.
// An id is made from the room and the text, so two people who add the same text get the same id.
// npm run text -- --check names every id that the code uses and no catalogue holds.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './prepare.mjs';

const folder = join(root, 'src', 'i18n', 'en');
const readTexts = (name) => JSON.parse(readFileSync(join(folder, name), 'utf8'));

export function textId(room, text) {
  return `~${createHash('sha256').update(`${room}\n${text}`).digest().readUInt32BE(0).toString(36)}`;
}

function addText(room, text) {
  const id = textId(room, text);
  const file = `${room}.json`;
  const texts = existsSync(join(folder, file)) ? readTexts(file) : {};
  for (const other of readdirSync(folder)) {
    const taken = other === file ? texts[id] : readTexts(other)[id];
    if (taken !== undefined && taken !== text) throw new Error(`${id} already stands for "${taken}"`);
  }
  texts[id] = text;
  writeFileSync(join(folder, file), `${JSON.stringify(texts, null, 1)}\n`);
  console.log(id);
}

function check() {
  const known = new Set(readdirSync(folder).flatMap((name) => Object.keys(readTexts(name))));
  const missing = [];
  const visit = (path) => {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      const inner = join(path, entry.name);
      if (entry.isDirectory()) visit(inner);
      else if (/\.tsx?$/.test(entry.name) && !entry.name.endsWith('.test.ts')) {
        for (const [, id] of readFileSync(inner, 'utf8').matchAll(/['"](~[0-9a-z]{4,8})['"]/g)) {
          if (!known.has(id)) missing.push(`${inner.slice(root.length + 1)}: ${id}`);
        }
      }
    }
  };
  visit(join(root, 'src'));
  if (missing.length > 0) {
    console.error(`No catalogue holds these texts:\n${missing.join('\n')}`);
    process.exit(1);
  }
}

const [first, ...rest] = process.argv.slice(2);
if (first === '--check') check();
else if (first && rest.length === 1 && existsSync(join(root, 'src', first))) addText(first, rest[0]);
else {
  console.error('Usage: npm run text -- <room> "<text>"   or   npm run text -- --check');
  process.exit(2);
}
