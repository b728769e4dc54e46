import type { HistoryItem } from '#/library/history/historyItem';
import type { StreamsRouteParams } from '#/ui/navigation/routes';

type SavedSource = Pick<StreamsRouteParams, 'torrentInfoHash' | 'torrentFileIdx' | 'torrentTitle' | 'launch'>;

/** Route parameters that make the sources screen resume the history row's release. */
export function resumeSourceParams(
  row: Pick<HistoryItem, 'torrentInfoHash' | 'torrentFileIdx' | 'torrentTitle'> | null | undefined,
): SavedSource {
  const { torrentInfoHash, torrentFileIdx, torrentTitle } = row ?? {};
  if (!torrentInfoHash && !torrentTitle) return {};
  return {
    ...(torrentInfoHash && { torrentInfoHash }),
    ...(typeof torrentFileIdx === 'number' && { torrentFileIdx }),
    ...(torrentTitle && { torrentTitle }),
    launch: { kind: 'resume' },
  };
}
