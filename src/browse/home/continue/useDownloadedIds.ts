import { useDownloads } from '#/downloads/DownloadProvider';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { opensDownload } from './continueLaunch';

/** The titles that go on offline, by the entries that are shown. Downloads under way do not redraw the caller. */
export function useDownloadedIds(entries: readonly ContinueWatchingItem[]): ReadonlySet<string> {
  const ids = useDownloads(({ getDownload }) =>
    entries.flatMap((entry) => (opensDownload(entry, getDownload) ? [entry.imdbId] : [])).join('\n'),
  );
  return new Set(ids ? ids.split('\n') : []);
}
