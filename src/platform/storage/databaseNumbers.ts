import { isDiskFull } from './fullDisk';

/**
 * Returns the highest number among the databases `name-1`, `name-2` and so on. If it can't be found out, returns 1 with
 * `mayGuess`, and otherwise rejects.
 *
 * Firefox lists no databases while one of them is unreadable, so `localStorage` has the number too.
 */
export async function latestNumber(name: string, mayGuess: boolean): Promise<number> {
  let stored = 0;
  try {
    stored = Number(localStorage.getItem(name));
  } catch {
    // Firefox throws while the file of `localStorage` is unreadable. The list has the number too.
  }
  const databases = await indexedDB.databases().catch((error): IDBDatabaseInfo[] => {
    if (stored || (mayGuess && !isDiskFull(error))) return [];
    throw error;
  });
  const listed = databases.map((database) => Number(database.name?.split(`${name}-`)[1]) || 1);
  return Math.max(1, stored, ...listed);
}

export function storeNumber(name: string, number: number): void {
  try {
    localStorage.setItem(name, String(number));
  } catch {
    // As above.
  }
}
