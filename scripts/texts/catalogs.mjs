// The catalogue files: English in one file a folder of src/, every other language in one file.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../prepare.mjs';

const ENGLISH = join(root, 'src', 'i18n', 'en');
const TRANSLATIONS = join(root, 'src', 'i18n', 'catalogs');

const read = (path) => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {});
const write = (path, texts) =>
  writeFileSync(path, `${JSON.stringify(texts, null, path.startsWith(ENGLISH) ? 1 : 2)}\n`);

export const englishFiles = () =>
  readdirSync(ENGLISH)
    .sort()
    .map((name) => join(ENGLISH, name));

/** @returns {Record<string, string>} */
export const readEnglish = () => Object.assign({}, ...englishFiles().map(read));

export const translatedCodes = () => readdirSync(TRANSLATIONS).map((name) => name.replace('.json', ''));

export const readTranslation = (code) => read(join(TRANSLATIONS, `${code}.json`));

/** An id is made from the folder and the text, so two people who add the same text get the same id. */
export function addEnglish(room, text) {
  const id = `~${createHash('sha256').update(`${room}\n${text}`).digest().readUInt32BE(0).toString(36)}`;
  const taken = readEnglish()[id];
  if (taken !== undefined && taken !== text) throw new Error(`${id} already stands for "${taken}"`);
  const path = join(ENGLISH, `${room}.json`);
  write(path, { ...read(path), [id]: text });
  return id;
}

/** Takes ids out of English, and gives every translation the ids and the order of English. */
export function tidyCatalogs(unusedIds) {
  for (const path of englishFiles()) {
    write(path, Object.fromEntries(Object.entries(read(path)).filter(([id]) => !unusedIds.includes(id))));
  }
  const ids = Object.keys(readEnglish());
  for (const code of translatedCodes()) {
    const texts = readTranslation(code);
    const rows = ids.filter((id) => id in texts).map((id) => [id, texts[id]]);
    write(join(TRANSLATIONS, `${code}.json`), Object.fromEntries(rows));
  }
}
