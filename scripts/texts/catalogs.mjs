// The catalogue files: English is the record of every text's id, and every other language has one file.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../prepare.mjs';

const ENGLISH = join(root, 'src', 'i18n', 'en');
const TRANSLATIONS = join(root, 'src', 'i18n', 'catalogs');

const read = (path) => JSON.parse(readFileSync(path, 'utf8'));

/** In the order of the ids, so that rows which two people add rarely meet. */
function write(path, rows) {
  const sorted = Object.fromEntries([...rows].sort(([one], [other]) => (one < other ? -1 : 1)));
  const text = `${JSON.stringify(sorted, null, 2)}\n`;
  if (!existsSync(path) || readFileSync(path, 'utf8') !== text) writeFileSync(path, text);
}

/** The backend's error texts are named by its answers, and not by the code. */
const isErrorKey = (id) => id.startsWith('api.errors.');

/**
 * Every text by its id, written as in the code.
 * @returns {Record<string, string>}
 */
export const readEnglish = () => Object.assign({}, ...readdirSync(ENGLISH).map((name) => read(join(ENGLISH, name))));

export const translatedCodes = () => readdirSync(TRANSLATIONS).map((name) => name.replace('.json', ''));

export const readTranslation = (code) => read(join(TRANSLATIONS, `${code}.json`));

/** What people read of "Ask|for permission": the rest only tells it from another "Ask". */
export const withoutContext = (text) => text.replace(/\|\w[\w ]*$/, '');

/** Looks up the id of a text. One without a row gets an id made of the text, so everybody's is the same. */
export function textIds(english) {
  const ids = new Map(Object.entries(english).map(([id, text]) => [text, id]));
  return (text) => ids.get(text) ?? `~${createHash('sha256').update(text).digest().readUInt32BE(0).toString(36)}`;
}

/** The rows of the texts that the code shows, and of the backend's errors. */
export function shownRows(english, texts) {
  const idOf = textIds(english);
  return [
    ...Object.entries(english).filter(([id]) => isErrorKey(id)),
    ...[...new Set(texts)].map((text) => [idOf(text), text]),
  ];
}

/** Gives the files a row for each new text, and takes out those of texts that the code no longer shows. */
export function updateCatalogs(texts) {
  const before = readEnglish();
  const english = new Map(shownRows(before, texts));
  const rows = [...english].filter(([id]) => !isErrorKey(id));
  write(join(ENGLISH, 'messages.json'), rows);
  for (const name of readdirSync(ENGLISH)) {
    if (name !== 'messages.json' && name !== 'apiErrors.json') rmSync(join(ENGLISH, name));
  }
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
