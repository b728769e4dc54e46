import { useDownloads } from './DownloadProvider';

/** The titles that can be watched offline, at least in part. Downloads under way do not redraw the caller. */
export function useDownloadedIds(): ReadonlySet<string> {
  const ids = useDownloads(({ downloads }) =>
    downloads.flatMap(({ status, imdbId }) => (status === 'completed' ? [imdbId] : [])).join('\n'),
  );
  return new Set(ids ? ids.split('\n') : []);
}
