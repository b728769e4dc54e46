import { useDownloads } from '#/downloads/DownloadProvider';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { opensDownload } from './continueLaunch';

/**
 * Ids of the entries that can be played offline. The selector returns a string, so that download progress doesn't
 * re-render the caller.
 */
export function useDownloadedIds(entries: readonly ContinueWatchingItem[]): ReadonlySet<string> {
  const ids = useDownloads(({ getDownload }) =>
    entries.flatMap((entry) => (opensDownload(entry, getDownload) ? [entry.imdbId] : [])).join('\n'),
  );
  return new Set(ids ? ids.split('\n') : []);
}
