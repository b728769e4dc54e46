import type { AddonStream } from '#/addons/addonTypes';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { offersP2p } from '../p2p/p2pService';
import { allTorrentOnly } from '../ranking/streamOrdering';
import { scanEndMessage } from '../search/scanRules';
import { hasNewAddon, isListStale } from '../search/sourceScan';
import { failedBefore, searchKeyOf } from '../streamsRoute';
import {
  type AutoPick,
  autoPick,
  awaitsPreferredServer,
  expectsAutoPick,
  nextSourceRow,
  type PickInput,
} from './autoPicks';

/** State of the automatic pick, which is tried while the state is `open` or `nothing-to-pick`. */
type PickStatus = 'open' | 'nothing-to-pick' | 'saved-source-missing' | 'saved-source-off' | 'made' | 'viewer-chose';

export interface StepInput extends PickInput {
  isFocused: boolean;
  /** True only at the moment when the connection is restored. */
  cameOnline: boolean;
  /** The parameters that the screen last acted on; null before it has opened. */
  handledParams: StreamsRouteParams | null;
  /** `failed` of the last `advance` step, so that the same request of the player isn't handled twice. */
  handledAdvance: FailedSources | null;
  pickStatus: PickStatus;
  /** State of the row that is being opened or is playing. Null if there is none. */
  opening: { isAutomatic: boolean; reachedPlayer: boolean; row?: AddonStream } | null;
}

export type ScanReason = 'open' | 'refresh' | 'retry' | 'online' | 'reopen';

export type Step =
  /** Start with this title: open its cached link, else search. */
  | { kind: 'enter' }
  | { kind: 'search'; reason: ScanReason }
  /** Play the next source after `failed`. `row` is null if none is left. */
  | { kind: 'advance'; failed: FailedSources; row: AddonStream | null }
  | AutoPick;

/**
 * Returns the next automatic step of the sources screen, or null. Called again after every change, including those by
 * its own steps. The first rule that applies wins:
 *
 * 1. Another title was opened: enter it.
 * 2. The screen is covered, or a row is being opened: do nothing.
 * 3. The parameters have changed, or the list is so old that its links may have expired: search again. If the player
 * asked for another source, open the next row instead, unless the list is too old.
 * 4. The last search didn't include a new add-on: search again, unless a pick was made.
 * 5. The last search reached no add-on, and the connection is restored: search again.
 * 6. Try the automatic pick, until one was made.
 */
export function nextStep(input: StepInput, now: number): Step | null {
  const { params, handledParams, scan, pickStatus } = input;
  if (!handledParams || searchKeyOf(params) !== searchKeyOf(handledParams)) return { kind: 'enter' };
  if (!input.isFocused || input.opening) return null;

  const failed = failedBefore(params);
  if (params !== handledParams && !failed) return { kind: 'search', reason: 'reopen' };
  if (isListStale(scan, now)) return { kind: 'search', reason: 'refresh' };
  if (failed && failed !== input.handledAdvance) {
    return scan.scanning ? null : { kind: 'advance', failed, row: nextSourceRow(input, failed) };
  }

  if (hasNewAddon(scan) && (pickStatus !== 'made' || scan.queriedIds?.length === 0)) {
    return { kind: 'search', reason: 'open' };
  }

  const reachedNobody = scan.end?.kind === 'offline' || scan.end?.kind === 'unreachable';
  if (input.cameOnline && reachedNobody) return { kind: 'search', reason: 'online' };

  if (pickStatus !== 'open' && pickStatus !== 'nothing-to-pick') return null;
  const pick = autoPick(input);
  return pick?.kind === 'nothing-to-pick' && pickStatus === 'nothing-to-pick' ? null : pick;
}

/** Whether the loading cover hides the list: only while an automatic pick is pending or being opened. */
export function showsCover(input: StepInput): boolean {
  const { params, scan, pickStatus, opening } = input;
  if (opening) return opening.isAutomatic;
  const failed = failedBefore(params);
  if (failed) return failed !== input.handledAdvance;
  // While offline, servers may be out of reach, and the list offers the title's download.
  const awaitsServers = !input.serverSearchDone && scan.end?.kind !== 'offline';
  const canCome = awaitsServers || (scan.streamAddons.length > 0 && scanEndMessage(scan.end) === null);
  return pickStatus === 'open' && (awaitsPreferredServer(input) || (expectsAutoPick(input) && canCome));
}

/** Whether only torrents were found, and none can be played here. */
export const needsP2p = ({ scan, serverOptions, p2p }: PickInput): boolean =>
  serverOptions.length === 0 && !offersP2p(p2p) && allTorrentOnly(scan.orderedRows, scan.scanning);
