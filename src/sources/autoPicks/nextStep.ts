import type { AddonStream } from '#/addons/addonTypes';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { offersP2p } from '../p2p/p2pService';
import { allTorrentOnly } from '../ranking/streamOrdering';
import { scanEndMessage } from '../search/scanRules';
import { hasNewAddon, isListOld } from '../search/sourceScan';
import { failedBefore, searchKeyOf } from '../streamsRoute';
import { type AutoPick, advanceRow, autoPick, expectsPick, type PickInput } from './autoPicks';

/** How far the automatic pick of this launch has come. It is tried while "open" and "nothing-to-pick". */
type PickStatus = 'open' | 'nothing-to-pick' | 'saved-source-missing' | 'saved-source-off' | 'made' | 'viewer-chose';

export interface ScreenInput extends PickInput {
  isFocused: boolean;
  /** The connection has come back in this very moment. */
  cameOnline: boolean;
  /** The parameters that the screen last acted on; null before it has opened. */
  handledParams: StreamsRouteParams | null;
  /** The player's last request for the next source that was followed. */
  handledAdvance: FailedSources | null;
  pickStatus: PickStatus;
  /** A row on its way to the player, or in it. */
  opening: { isAutomatic: boolean; reachedPlayer: boolean } | null;
}

export type ScanReason = 'open' | 'refresh' | 'retry' | 'online' | 'reopen';

export type Step =
  /** Begin with this title: its remembered link, else a search. */
  | { kind: 'enter' }
  | { kind: 'search'; reason: ScanReason }
  /** The player asks for the source after these. Without a row there is none left. */
  | { kind: 'advance'; failed: FailedSources; row: AddonStream | null }
  | AutoPick;

/**
 * The one thing that the sources screen does next by itself, or null. It is asked again after every change, its own
 * steps included, so at most one search and one player can follow from any of them. The first that applies:
 *
 * 1. Another title is entered.
 * 2. Nothing happens under another screen, or while a row is being opened.
 * 3. The player has come back: to the next row after failed ones, from the list that stands, or else to a new search.
 *    A list that has grown old is refreshed first, as its links may have expired.
 * 4. An add-on that the last search did not know is asked, unless a pick was made already.
 * 5. A search that reached nobody is run again when the connection comes back.
 * 6. The automatic pick, until one was made.
 */
export function nextStep(input: ScreenInput, now: number): Step | null {
  const { params, handledParams, scan, pickStatus } = input;
  if (!handledParams || searchKeyOf(params) !== searchKeyOf(handledParams)) return { kind: 'enter' };
  if (!input.isFocused || input.opening) return null;

  const failed = failedBefore(params);
  if (params !== handledParams && !failed) return { kind: 'search', reason: 'reopen' };
  if (isListOld(scan, now)) return { kind: 'search', reason: 'refresh' };
  if (failed && failed !== input.handledAdvance) {
    return scan.scanning ? null : { kind: 'advance', failed, row: advanceRow(input, failed) };
  }

  if (hasNewAddon(scan) && (pickStatus !== 'made' || scan.askedIds?.length === 0)) {
    return { kind: 'search', reason: 'open' };
  }

  const reachedNobody = scan.end?.kind === 'offline' || scan.end?.kind === 'unreachable';
  if (input.cameOnline && reachedNobody) return { kind: 'search', reason: 'online' };

  if (pickStatus !== 'open' && pickStatus !== 'nothing-to-pick') return null;
  const pick = autoPick(input);
  return pick?.kind === 'nothing-to-pick' && pickStatus === 'nothing-to-pick' ? null : pick;
}

/** The cover stands in for the list only while a pick is awaited or being opened. */
export function showsCover(input: ScreenInput): boolean {
  const { params, scan, pickStatus, opening } = input;
  if (opening) return opening.isAutomatic;
  const failed = failedBefore(params);
  if (failed) return failed !== input.handledAdvance;
  const canCome = scan.streamAddons.length > 0 && scanEndMessage(scan.end) === null;
  return expectsPick(input) && pickStatus === 'open' && canCome;
}

/** All that was found are torrents, and nothing here can play one. */
export const needsP2p = ({ scan, serverOptions, p2p }: PickInput): boolean =>
  serverOptions.length === 0 && !offersP2p(p2p) && allTorrentOnly(scan.orderedRows, scan.scanning);
