// Reads and writes the catalogue files. English defines the ID of every text, and each other language has one file.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../prepare.mjs';

const ENGLISH = join(root, 'src', 'i18n', 'en');
const TRANSLATIONS = join(root, 'src', 'i18n', 'catalogs');

const read = (path) => JSON.parse(readFileSync(path, 'utf8'));

/** Sorted by ID, so that rows added on two branches rarely conflict. */
function write(path, rows) {
  const sorted = Object.fromEntries([...rows].sort(([one], [other]) => (one < other ? -1 : 1)));
  const text = `${JSON.stringify(sorted, null, 2)}\n`;
  if (!existsSync(path) || readFileSync(path, 'utf8') !== text) writeFileSync(path, text);
}

/** Whether an ID is that of a backend error. Its text isn't in the code: the backend's response contains the ID. */
const isErrorKey = (id) => id.startsWith('api.errors.');

/**
 * All English texts by ID, as written in the code.
 * @returns {Record<string, string>}
 */
export const readEnglish = () => Object.assign({}, ...readdirSync(ENGLISH).map((name) => read(join(ENGLISH, name))));

export const translatedCodes = () => readdirSync(TRANSLATIONS).map((name) => name.replace('.json', ''));

export const readTranslation = (code) => read(join(TRANSLATIONS, `${code}.json`));

/** Removes the context from "Ask|for permission", which only distinguishes it from other texts "Ask". */
export const withoutContext = (text) => text.replace(/\|\w[\w ]*$/, '');

/**
 * Returns a function that finds the ID of a text. A new text gets a hash as its ID, which is the same for every
 * developer.
 */
export function createTextIdLookup(english) {
  const ids = new Map(Object.entries(english).map(([id, text]) => [text, id]));
  return (text) => ids.get(text) ?? `~${createHash('sha256').update(text).digest().readUInt32BE(0).toString(36)}`;
}

/** Catalogue rows for the texts in the code and for the backend's errors. */
export function shownRows(english, texts) {
  const idOf = createTextIdLookup(english);
  return [
    ...Object.entries(english).filter(([id]) => isErrorKey(id)),
    ...[...new Set(texts)].map((text) => [idOf(text), text]),
  ];
}

/** Adds a row for each new text to the files, and removes those of texts that the code no longer contains. */
export function updateCatalogs(texts) {
  const before = readEnglish();
  const english = new Map(shownRows(before, texts));
  const rows = [...english].filter(([id]) => !isErrorKey(id));
  write(join(ENGLISH, 'messages.json'), rows);
  for (const code of translatedCodes()) {
    const own = Object.entries(readTranslation(code));
    write(
      join(TRANSLATIONS, `${code}.json`),
      own.filter(([id]) => english.has(id)),
    );
  }
  return {
    added: rows.filter(([id]) => before[id] === undefined).map(([, text]) => text),
    dropped: Object.keys(before)
      .filter((id) => !english.has(id))
      .map((id) => before[id]),
  };
}
