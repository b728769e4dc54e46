import type { InstalledAddon } from '#/addons/addonTypes';
import { scanAddonContext } from '#/addons/streams/addonReportContext';
import { shouldReportStreamOutcome } from '#/addons/streams/streamOutcomeReporting';
import { reportError } from '#/core/reports/telemetry';
import { episodeNumbersFromId } from '#/library/episodes/episodeIdMapping';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { endPlayAttempt } from '../playAttempts';
import type { ScanEnd } from './scanRules';

const reported = new Set<string>();

/** Describes the kind of video without naming the title. */
function playbackContext({ type, episodeId }: StreamsRouteParams): string {
  const numbers = type === 'series' && episodeNumbersFromId(episodeId);
  return numbers ? `series s${numbers.season}e${numbers.episode}` : type;
}

/** Ends the play attempt after a search without results, and reports it unless the device was offline. */
export function reportScanEnd(
  { kind, failures }: ScanEnd,
  asked: readonly InstalledAddon[],
  params: StreamsRouteParams,
): void {
  console.log(`[Streams] search end=${kind} failed=${failures.length}/${asked.length}`);
  if (kind === 'found') return;
  const video = playbackContext(params);
  if (kind === 'error') {
    endPlayAttempt('resolve_failed');
    reportError({ category: 'addon', errorType: 'resolve_failed', message: video });
    return;
  }
  endPlayAttempt(kind === 'offline' || failures.length >= asked.length ? 'all_failed' : 'no_streams');
  const errorType = failures.length > 0 ? 'addons_unreachable' : 'no_sources';
  if (kind === 'offline' || !shouldReportStreamOutcome(reported, video, errorType)) return;
  const failedIds = failures.map(({ manifestId }) => manifestId);
  const otherIds = asked.map(({ manifest }) => manifest.id).filter((id) => !failedIds.includes(id));
  reportError({
    category: 'addon',
    errorType,
    message: failures.length > 0 ? `${video} | ${failures.map(({ word }) => word).join(',')}` : video,
    context: scanAddonContext(failedIds, otherIds) || undefined,
  });
}
