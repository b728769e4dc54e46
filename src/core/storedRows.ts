import type { KeyValueStorage } from './storage';

/**
 * The number of parts that a long list is split into. Each part stays small and quickly written, even with 20,000
 * titles. More parts would slow down the app's start, which reads them all.
 */
const PARTS = 256;

/**
 * Key prefix of a list's parts. Long lists are stored in parts, so that a change writes only a small piece. A row's id
 * determines its part. The order of the list isn't kept.
 */
const storedPartsPrefix = (list: string): string => `${list}/`;

function partOf(id: string): number {
  let hash = 0;
  for (let index = 0; index < id.length; index++) hash = (Math.imul(hash, 31) + id.charCodeAt(index)) >>> 0;
  return hash % PARTS;
}

const keysOf = (storage: KeyValueStorage, list: string) =>
  storage.getAllKeys().filter((key) => key.startsWith(storedPartsPrefix(list)));

export const readStoredRows = <Row extends object>(storage: KeyValueStorage, list: string): Row[] =>
  keysOf(storage, list).flatMap((key) => {
    const rows = storage.getJSON<Row[]>(key);
    return Array.isArray(rows) ? rows : [];
  });

/** Writes the parts that differ between `before` and `after`. Rows are compared by identity. */
export function writeStoredRows<Row extends object>(
  storage: KeyValueStorage,
  list: string,
  before: readonly Row[],
  after: readonly Row[],
  idOf: (row: Row) => string,
): void {
  const [earlier, kept] = [new Set(before), new Set(after)];
  const changed = [...before.filter((row) => !kept.has(row)), ...after.filter((row) => !earlier.has(row))];
  const parts = new Map(changed.map((row) => [partOf(idOf(row)), [] as Row[]]));
  if (parts.size === 0) return;
  for (const row of after) parts.get(partOf(idOf(row)))?.push(row);
  for (const [part, rows] of parts) {
    const key = storedPartsPrefix(list) + part;
    if (rows.length > 0) storage.setJSON(key, rows);
    else storage.removeItem(key);
  }
}
