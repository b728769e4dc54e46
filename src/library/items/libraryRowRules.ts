import { isoTime, parseTime } from '#/core/values/times';
import type { LibraryItem } from './libraryItem';

/** The `updatedAt` of a row that must not be sent any more, since the backend's own row is newer. */
export const STALE_LIBRARY_ROW_AT = '1970-01-01T00:00:00.000Z';

/** Sets the date of a row that was edited on this device. */
export function touchLibraryRow(row: LibraryItem, at = isoTime(Date.now())): LibraryItem {
  return { ...row, updatedAt: at };
}

export const libraryRowTime = (row: Pick<LibraryItem, 'updatedAt' | 'addedAt'>): number =>
  parseTime(row.updatedAt) ?? parseTime(row.addedAt) ?? 0;

export const isPushableLibraryRow = (row: LibraryItem): boolean => row.updatedAt !== STALE_LIBRARY_ROW_AT;

export interface LibraryRename {
  from: string;
  to: string;
}

/**
 * Renames rows that the backend stores under another id. A row whose new id is in `staleRewrites` is older than the
 * backend's own, and must not be sent again.
 */
export function applyLibraryRenames(
  items: readonly LibraryItem[],
  renamed: readonly LibraryRename[] | undefined,
  staleRewrites: readonly string[] = [],
): readonly LibraryItem[] {
  if (!Array.isArray(renamed) || renamed.length === 0) return items;
  const rows: (LibraryItem | null)[] = [...items];
  const indexes = new Map(items.map((item, index) => [item.imdbId, index]));
  for (const { from, to } of renamed) {
    const index = indexes.get(from);
    const row = rows[index ?? -1];
    if (!to || from === to || index === undefined || !row) continue;
    indexes.delete(from);
    if (indexes.has(to)) {
      rows[index] = null;
      continue;
    }
    indexes.set(to, index);
    rows[index] = { ...row, imdbId: to, ...(staleRewrites.includes(to) && { updatedAt: STALE_LIBRARY_ROW_AT }) };
  }
  return rows.filter((row) => row !== null);
}

export const isImdbTitleId = (id: string): boolean => /^tt\d+$/.test(id);
