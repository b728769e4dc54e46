import type { HistoryItem } from '#/library/history/historyItem';
import type { StreamsRouteParams } from '#/ui/navigation/routes';

type SavedSource = Pick<StreamsRouteParams, 'torrentInfoHash' | 'torrentFileIdx' | 'torrentTitle' | 'launch'>;

/** What makes the sources screen go on with the release that a history row was watched from. */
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
