import type { AddonStream } from '#/addons/addonTypes';
import { inSortOrder } from '#/addons/list/addonListOps';
import { extractInfoHash } from '#/addons/streams/infoHash';
import {
  hasHashFromUrl,
  isNamed,
  releaseTitleOf,
  streamInfoHash,
  videoFileName,
} from '#/addons/streams/sourceIdentity';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { preferring } from '#/core/values/preferring';
import { isServerRelease, type ServerStreamOption } from '#/mediaservers/play/streamOptions';
import { pickNextSource, sourceKey } from '#/playback/failures/sourceFailover';
import { classifyStreamSource, isPlayableInternally } from '#/playback/session/streamKinds';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { canPlayP2p, offersP2p, type P2pState, wasNoSharers } from '../p2p/p2pService';
import { resolutionScore } from '../ranking/rankFields';
import { isForeign, isOverSizeLimit, isTorrentOnly, rankFieldsForStream } from '../ranking/streamOrdering';
import { type ScanState, shownRowsOf } from '../search/sourceScan';
import { failedSourceOf, isPartyFile, resumesSavedSource, startsNextEpisode } from '../streamsRoute';
import { exactTitleEarlyExit, findSavedRelease, findSimilarRelease } from './resumeTitleMatch';

export interface PickInput {
  params: StreamsRouteParams;
  settings: ProfileSettings;
  isInParty: boolean;
  scan: ScanState;
  serverOptions: readonly ServerStreamOption[];
  serverSearchDone: boolean;
  p2p: P2pState;
  /** Release group of the episode that was played last. */
  bingeGroup: string | null;
}

/** What the app opens by itself. The functions below return null while it is too early to decide. */
export type AutoPick =
  | { kind: 'open'; row: AddonStream; byViewer?: boolean }
  /** No add-on has returned the source to resume. */
  | { kind: 'saved-source-missing' }
  /** The source to resume was found, but it is a torrent, and P2P is turned off. */
  | { kind: 'saved-source-off' }
  /** No listed row can start automatically. Rows that arrive later still may. */
  | { kind: 'nothing-to-pick' }
  | { kind: 'leave-to-viewer' };

type LaunchInput = Pick<PickInput, 'params' | 'settings' | 'isInParty'>;

const autoPlayActive = ({ params: { launch }, settings }: LaunchInput): boolean =>
  launch?.kind === 'best' || (settings.autoPlay && launch?.kind !== 'choose');

const goesOnByItself = ({ params, settings, isInParty }: LaunchInput): boolean =>
  params.launch?.kind === 'nextEpisode' && startsNextEpisode(settings, isInParty);

/** Whether the viewer expects playback to start, instead of a list. */
export const expectsAutoPick = (input: LaunchInput): boolean =>
  resumesSavedSource(input.params) || autoPlayActive(input) || goesOnByItself(input);

/** Whether the media servers are still being searched for the preferred one's row. Nothing else starts meanwhile. */
export const awaitsPreferredServer = ({ params, serverSearchDone }: PickInput): boolean =>
  params.preferServer !== undefined && !serverSearchDone;

const opening = (row: AddonStream | undefined): AutoPick | null => (row ? { kind: 'open', row } : null);

/** Opens `row`. If there is none, waits for the media servers' rows before showing the list. */
const openingOrList = ({ serverSearchDone }: PickInput, row: AddonStream | undefined): AutoPick | null =>
  opening(row) ?? (serverSearchDone ? { kind: 'nothing-to-pick' } : null);
const isExternal = (row: AddonStream) => classifyStreamSource(row) === 'external';

function rowsOfTorrent({ scan }: PickInput, infoHash: string): AddonStream[] {
  const hash = extractInfoHash(infoHash) ?? infoHash.toLowerCase();
  return scan.streamRows.filter((row) => streamInfoHash(row) === hash);
}

/**
 * Finds the saved source by its name if no other row can be meant, also while add-ons are still responding. Some add-ons
 * give all releases the same name, but the file's name at the end of an expired link tells them apart.
 */
function certainRow({ params, scan }: PickInput): AddonStream | undefined {
  const { torrentInfoHash, torrentTitle = '' } = params;
  const { failedUrl = '' } = failedSourceOf(params) ?? {};
  // A torrent isn't replaced by another one of the same name.
  const rows = torrentInfoHash ? scan.streamRows.filter(hasHashFromUrl) : scan.streamRows;
  const exact = exactTitleEarlyExit(rows, torrentTitle);
  if (exact && exact.url !== failedUrl && isPlayableInternally(exact)) return exact;
  const fileName = videoFileName(failedUrl);
  const renewed = rows.filter(
    (row) => fileName && videoFileName(row.url ?? '') === fileName && isNamed(row, torrentTitle),
  );
  // A link that is still listed hasn't expired. The others may then be other files, all called "video.mp4".
  return renewed.some(({ url }) => url === failedUrl) ? undefined : renewed.find(isPlayableInternally);
}

function savedRow(input: PickInput): AddonStream | undefined {
  const { params, settings, scan, p2p } = input;
  const { torrentInfoHash, torrentFileIdx, torrentTitle, launch } = params;
  const rows = scan.streamRows;
  const chosenUrl = launch?.kind === 'resume' && launch.chosenUrl;
  const chosen = chosenUrl && rows.find(({ url }) => url === chosenUrl);
  if (chosen) return chosen;
  if (torrentInfoHash) {
    // The torrent of a link that was chosen for a party only replaces it if no add-on returns the link.
    const playsTorrents = canPlayP2p(p2p) && !(chosenUrl && scan.scanning);
    const candidates = rowsOfTorrent(input, torrentInfoHash).filter((row) => !isTorrentOnly(row) || playsTorrents);
    return (
      candidates.find(({ fileIdx }) => fileIdx !== undefined && fileIdx === torrentFileIdx) ??
      (torrentTitle ? findSavedRelease(candidates, torrentTitle, settings) : undefined) ??
      candidates[0] ??
      certainRow(input)
    );
  }
  if (!torrentTitle) return undefined;
  const certain = certainRow(input);
  return certain || scan.scanning ? certain : findSavedRelease(rows, torrentTitle, settings);
}

/** Picks the release that was watched before, as soon as it is found. */
function savedSourcePick(input: PickInput): AutoPick | null {
  const { params, scan, serverOptions, serverSearchDone, p2p } = input;
  const onServer = serverOptions.find(
    (option) => params.torrentTitle && releaseTitleOf(option) === params.torrentTitle,
  );
  if (scan.streamRows.length === 0 && !onServer) return null;
  const row = onServer ?? savedRow(input);
  if (row) return { kind: 'open', row, byViewer: !failedSourceOf(params)?.wasPickedByApp };
  if (scan.scanning || !serverSearchDone) return null;
  const isOff = offersP2p(p2p) && params.torrentInfoHash && rowsOfTorrent(input, params.torrentInfoHash).length > 0;
  return { kind: isOff ? 'saved-source-off' : 'saved-source-missing' };
}

/**
 * Rows that can start automatically. Includes torrents only if neither add-ons nor media servers have anything else.
 */
function startingRows({ scan, serverOptions, serverSearchDone, p2p }: PickInput): readonly AddonStream[] {
  const rows = shownRowsOf(scan, serverOptions);
  const direct = rows.filter(isPlayableInternally);
  if (direct.length > 0 || !serverSearchDone || !canPlayP2p(p2p)) return direct;
  return rows.filter((row) => isTorrentOnly(row) && !wasNoSharers(p2p, row));
}

/** Whether a listed row can play. Includes torrents that the viewer still has to allow. */
export function hasPlayableRow(input: PickInput): boolean {
  const p2p = { ...input.p2p, settings: { ...input.p2p.settings, enabled: true } };
  return startingRows({ ...input, p2p }).length > 0;
}

const previousReleaseOf = ({ launch }: StreamsRouteParams) =>
  launch && 'previousRelease' in launch ? launch.previousRelease : undefined;

const resolutionOf = (row: AddonStream) => resolutionScore(rankFieldsForStream(row).resolution);

/** The best row or, after another episode, the one most like its release. */
function bestOf(
  rows: readonly AddonStream[],
  { params, settings }: Pick<PickInput, 'params' | 'settings'>,
): AddonStream | undefined {
  const previous = previousReleaseOf(params);
  return previous ? findSimilarRelease(rows, previous, settings) : rows[0];
}

/**
 * The torrent to try after `failed`, which has no peers. Those with a higher resolution come later, since the connection
 * may be too slow for them. If `failed` doesn't state its resolution, the list's order decides. Low-quality recordings
 * come last, and so do foreign releases, unless `failed` is one: the viewer may be watching the series in that language.
 */
export function torrentAfter(failed: AddonStream, { params, settings, scan, serverOptions, p2p }: PickInput) {
  const highest = resolutionOf(failed) || Number.POSITIVE_INFINITY;
  const excess = (row: AddonStream) => Math.max(0, resolutionOf(row) - highest);
  const avoidsForeign = !isForeign(failed, settings.audioLanguage);
  const comesLast = (row: AddonStream) =>
    rankFieldsForStream(row).isJunk || (avoidsForeign && isForeign(row, settings.audioLanguage));
  const untried = shownRowsOf(scan, serverOptions).filter((row) => isTorrentOnly(row) && !wasNoSharers(p2p, row));
  const rows = preferring(untried, (row) => !comesLast(row));
  const least = Math.min(...rows.map(excess));
  return bestOf(
    rows.filter((row) => excess(row) === least),
    { params, settings },
  );
}

/** Picks the host's file as soon as it is found, or else the best row at the end of the search. */
function partyPick(input: PickInput): AutoPick | null {
  const { params, scan, p2p } = input;
  const row = scan.streamRows.find((row) => isPartyFile(params, streamInfoHash(row), row.fileIdx));
  if (row && (!isTorrentOnly(row) || canPlayP2p(p2p))) return opening(row);
  if (scan.scanning) return null;
  return openingOrList(input, bestOf(startingRows(input), input));
}

/**
 * Returns the first row while add-ons are still responding, if their rows can only come after it. That is only certain
 * when sorted by add-on.
 */
function earlyFirstPlayRow({ settings, scan }: PickInput): AddonStream | undefined {
  const { streamSorting, maxFileSizeGb: limit } = settings;
  if (streamSorting !== 'addon') return undefined;
  const isDemoted = (row: AddonStream) => limit > 0 && (rankFieldsForStream(row).isJunk || isOverSizeLimit(row, limit));
  for (const { id } of inSortOrder(scan.streamAddons)) {
    if (!Object.hasOwn(scan.responses, id)) return undefined;
    const row = scan.streamRows.find(
      (row) => row.addonId === id && canStart(row) && !isTorrentOnly(row) && !isDemoted(row),
    );
    if (row) return isExternal(row) ? undefined : row;
  }
  return undefined;
}

/** False for a row without any kind of link, which would only open an error dialog. */
const canStart = (row: AddonStream) => classifyStreamSource(row) !== 'unknown';

function firstPlayPick(input: PickInput): AutoPick | null {
  const { params, scan, serverOptions, p2p } = input;
  if (!autoPlayActive(input)) return null;
  const wantsBest = params.launch?.kind === 'best';
  if (scan.scanning) return wantsBest || (params.resumeTime ?? 0) > 0 ? null : opening(earlyFirstPlayRow(input));
  const rows = shownRowsOf(scan, serverOptions);
  const row = wantsBest
    ? bestOf(startingRows(input), input)
    : (rows.find((row) => canStart(row) && !isTorrentOnly(row)) ??
      rows.find((row) => isTorrentOnly(row) && canPlayP2p(p2p) && !wasNoSharers(p2p, row)));
  return openingOrList(input, row && !isExternal(row) ? row : undefined);
}

/** Picks the next episode's source, preferably from the same release as the previous episode. */
function nextEpisodePick(input: PickInput): AutoPick | null {
  const { params, scan, bingeGroup } = input;
  if (scan.scanning) return null;
  if (!goesOnByItself(input)) {
    // An empty list leaves no choice, so the preferred server's row still starts if it arrives late.
    return { kind: params.preferServer && scan.orderedRows.length === 0 ? 'nothing-to-pick' : 'leave-to-viewer' };
  }
  const rows = startingRows(input);
  // Not all add-ons set `bingeGroup`, and some give it to all releases of one quality.
  const ofGroup = preferring(rows, ({ behaviorHints }) => behaviorHints?.bingeGroup === bingeGroup);
  return openingOrList(input, bestOf(ofGroup, input));
}

/** Picks a file of the preferred media server or, if it has none, of another one. */
function serverPick(input: PickInput): AutoPick | null {
  const { params, serverOptions } = input;
  const rows = preferring(serverOptions, ({ mediaServer }) => mediaServer.entryId === params.preferServer);
  return opening(bestOf(rows, input));
}

/** Returns what the app does by itself, based on the results so far. */
export function autoPick(input: PickInput): AutoPick | null {
  const { params, serverOptions, serverSearchDone } = input;
  const launch = params.launch?.kind;
  if (launch === 'choose' || launch === 'nextSource') return null;
  if (params.torrentInfoHash || params.torrentTitle) return savedSourcePick(input);
  if (params.partyMatchToken) return partyPick(input);
  if (params.preferServer !== undefined || isServerRelease(previousReleaseOf(params))) {
    if (serverOptions.length > 0) return serverPick(input);
    if (!serverSearchDone) return null;
  }
  return launch === 'nextEpisode' ? nextEpisodePick(input) : firstPlayPick(input);
}

/** The first listed row that has not failed yet. */
export const nextSourceRow = ({ scan, serverOptions }: PickInput, failed: FailedSources): AddonStream | null =>
  pickNextSource(shownRowsOf(scan, serverOptions), failed, (row) => ({
    urls: [row.url],
    key: sourceKey(streamInfoHash(row), row.fileIdx),
    playable: isPlayableInternally(row),
  }));
