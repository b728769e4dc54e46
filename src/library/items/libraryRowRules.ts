import { isoTime, timeOf } from '#/core/values/times';
import type { LibraryItem } from './libraryItem';
import { isSyncableLibraryType } from './syncableLibraryItems';

/** The last change of a row that must not be sent any more and loses to whatever the account has. */
export const STALE_LIBRARY_ROW_AT = '1970-01-01T00:00:00.000Z';

const USER_FIELDS = ['userRating', 'notes', 'tags'] as const;

/** Every change that someone makes on this device goes through here. */
export function touchLibraryRow(row: LibraryItem, at = isoTime(Date.now())): LibraryItem {
  return { ...row, updatedAt: at };
}

export const libraryRowTime = (row: Pick<LibraryItem, 'updatedAt' | 'addedAt'>): number =>
  timeOf(row.updatedAt) ?? timeOf(row.addedAt) ?? 0;

export const isPushableLibraryRow = (row: LibraryItem): boolean => row.updatedAt !== STALE_LIBRARY_ROW_AT;

/** Of "Show: Part Two" and "Show" the shorter one names the whole. */
export function showLevelTitle(title: string, other: string): string {
  if (typeof title !== 'string' || typeof other !== 'string') return title;
  const long = title.trim();
  const short = other.trim();
  if (!short || long.length <= short.length) return title;
  const isPart = long.toLowerCase().startsWith(short.toLowerCase()) && /[\s:-]/.test(long.charAt(short.length));
  return isPart ? short : title;
}

/**
 * The later change of a title wins, and a tie goes to the account. The winner takes over what a person wrote about the
 * title and only the other copy has, the account's word on when it was added, and the title of the whole show.
 */
export function pickLibraryRow(local: LibraryItem, server: LibraryItem): LibraryItem {
  const isLocal = libraryRowTime(local) > libraryRowTime(server);
  const [winner, loser] = isLocal ? [local, server] : [server, local];
  const taken: Partial<LibraryItem> = {};
  if (isLocal && server.addedAt && server.addedAt !== local.addedAt) taken.addedAt = server.addedAt;
  for (const field of USER_FIELDS) {
    if (winner[field] === undefined && loser[field] !== undefined) Object.assign(taken, { [field]: loser[field] });
  }
  const title = showLevelTitle(winner.title, loser.title);
  if (title !== winner.title) taken.title = title;
  return Object.keys(taken).length > 0 ? { ...winner, ...taken } : winner;
}

export interface LibraryRename {
  from: string;
  to: string;
}

/**
 * The account keeps some titles under another id than they were sent with. A row whose new id it names as stale is
 * older than the account's own and must not go there again.
 */
export function applyLibraryRenames(
  items: readonly LibraryItem[],
  renamed: readonly LibraryRename[] | undefined,
  staleRewrites: readonly string[] = [],
): readonly LibraryItem[] {
  if (!Array.isArray(renamed) || renamed.length === 0) return items;
  const rows: (LibraryItem | null)[] = [...items];
  const places = new Map(items.map((item, place) => [item.imdbId, place]));
  for (const { from, to } of renamed) {
    const place = places.get(from);
    const row = rows[place ?? -1];
    if (!to || from === to || place === undefined || !row) continue;
    places.delete(from);
    if (places.has(to)) {
      rows[place] = null;
      continue;
    }
    places.set(to, place);
    rows[place] = { ...row, imdbId: to, ...(staleRewrites.includes(to) && { updatedAt: STALE_LIBRARY_ROW_AT }) };
  }
  return rows.filter((row) => row !== null);
}

export const isImdbTitleId = (id: string): boolean => /^tt\d+$/.test(id);

/**
 * Of an account that has heard of the whole library: a title that it lacks was deleted elsewhere. Titles with another id
 * than IMDb's stay, as the account may keep them under a new one. So do those of a kind that it never takes.
 */
export const deletedOnServer = (row: LibraryItem, serverIds: ReadonlySet<string>): boolean =>
  !serverIds.has(row.imdbId) && isImdbTitleId(row.imdbId) && isSyncableLibraryType(row.type);
