import type { VideoPlayerEngine } from '#/core/settings/profileSettings';
import { type Message, message, t } from '#/i18n/messages';
import type { EngineName } from '../session/playerSession';

/** What an error of the view's can be taken for. */
export type PlayerErrorCategory = 'network' | 'http' | 'timeout' | 'codec' | 'format' | 'unknown';
export type DeviceFault = 'ffmpeg_missing' | 'disk_full' | 'too_slow' | 'signed_out';
/** What is told of an error outside the player, where the finer kinds count to a category. */
export type PlayerErrorCode = PlayerErrorCategory | 'source_unreachable' | DeviceFault;
export type PlayerErrorKind =
  PlayerErrorCode | 'mpv_unavailable' | 'file_missing' | 'whole_file_only' | 'host_failing' | 'link_failed';

interface ErrorKind {
  /** What the viewer reads. */
  text: Message;
  /** What the report says, in English, where that is something else. */
  reported?: string;
  /**
   * Whose fault it is, which decides what is tried before the viewer reads anything:
   * - `connection`, the host's or the network's: a film that has begun is opened again until it goes on, under a new link
   *   where the old one has run out. The other engine would fare no better.
   * - `file`: the other engine may well play it.
   * - `unclear`, perhaps the app's own: the other engine is tried if nothing has played. The viewer can report it.
   * - `device`: nothing, as something is missing here.
   */
  fault: 'connection' | 'file' | 'unclear' | 'device';
  /** Before the film has begun, such a source is dead: `afterFailure` may go on to the next one. */
  isDeadAtStart?: true;
}

/**
 * Why a film does not play. `readFailure` finds the kind of an error, `planForError` tries to mend it, and `afterFailure`
 * says what follows when nothing could.
 *
 * The most precise reason stands first: of two that are known of one failure, the viewer reads that one.
 */
export const PLAYER_ERRORS: Record<PlayerErrorKind, ErrorKind> = {
  ffmpeg_missing: {
    text: message(
      'This film needs ffmpeg, which is not installed on this computer. The terminal in which Kinzo runs says how to install it. Then play the film again.',
    ),
    fault: 'device',
  },
  disk_full: { text: message('Not enough storage space.'), fault: 'device' },
  too_slow: {
    text: message('This computer is too slow for this source. Try another source.'),
    fault: 'device',
  },
  signed_out: {
    text: message('Your server has signed you out. Sign in again in Settings, Connections, to keep watching.'),
    fault: 'device',
  },
  mpv_unavailable: {
    text: message('MPV could not start on this device. Set Player Engine to Auto in Settings to keep watching.'),
    fault: 'unclear',
  },
  file_missing: { text: message('File missing'), fault: 'device', isDeadAtStart: true },
  whole_file_only: {
    text: message(
      'This source can only start once all of it has arrived, which takes too long. Download it, or try another source.',
    ),
    fault: 'connection',
    isDeadAtStart: true,
  },
  codec: {
    text: message('This device cannot play this source. Try another source.'),
    reported: 'Codec not supported on this device',
    fault: 'file',
  },
  format: {
    text: message("This source's format is not supported. Try another source."),
    reported: 'Unsupported stream format',
    fault: 'file',
  },
  host_failing: { text: message('Several sources could not be played. Try again later.'), fault: 'connection' },
  /** The view has no error to go by, as the source never sent anything. */
  source_unreachable: {
    text: message('This source never started sending data. Try another source.'),
    fault: 'connection',
    isDeadAtStart: true,
  },
  network: {
    text: message('This source did not respond. Try another source.'),
    reported: 'Stream connection failed: the source did not respond',
    fault: 'connection',
    isDeadAtStart: true,
  },
  timeout: {
    text: message('This source is not available. Try another source.'),
    reported: 'Stream not available',
    fault: 'connection',
  },
  link_failed: { text: message('This source could not be opened. Try another source.'), fault: 'unclear' },
  http: {
    text: message('This source could not be played. Try another source.'),
    reported: 'Stream server returned an error',
    fault: 'connection',
    isDeadAtStart: true,
  },
  unknown: { text: message('Playback error, try another stream'), fault: 'unclear' },
};

export const morePrecise = (one: PlayerErrorKind, other: PlayerErrorKind): PlayerErrorKind =>
  (Object.keys(PLAYER_ERRORS) as PlayerErrorKind[]).find((kind) => kind === one || kind === other)!;

/** So many times in a row the app goes on to another source by itself. */
const MAX_SOURCE_ADVANCES = 3;

/** What is known of a source before it fails. */
export interface SourceInfo {
  /** The profile lets the app go on to the next source by itself. */
  autoSwitch: boolean;
  /** The app picked the source, not the viewer. */
  appPick: boolean;
  isLocal: boolean;
  fromMediaServer: boolean;
  inParty: boolean;
  /** The history names the release, which may be found again under another address. */
  canFindAgain: boolean;
  /** How many sources failed before this one. */
  failedBefore: number;
}

/** How it failed. */
interface FailureInfo {
  bothEnginesFailed: boolean;
  /** The host refused or was silent before anything played. */
  deadAtStart: boolean;
  /** The host says that there is no such file. */
  deadLink: boolean;
}

/**
 * What follows an error that nothing could mend: the same release is looked for again, the next source plays, the list
 * of sources opens with this one marked as dead, or the viewer is told, also that no source is left.
 */
export type AfterFailure = 'findAgain' | 'nextSource' | 'markedInList' | 'told' | 'toldNoneLeft';

export function afterFailure(source: SourceInfo, failure: FailureInfo): AfterFailure {
  if (source.canFindAgain) return 'findAgain';
  if (source.isLocal || source.fromMediaServer || source.inParty) return 'told';
  if (source.autoSwitch && source.appPick && (failure.bothEnginesFailed || failure.deadAtStart)) {
    return source.failedBefore < MAX_SOURCE_ADVANCES ? 'nextSource' : 'toldNoneLeft';
  }
  return failure.deadLink ? 'markedInList' : 'told';
}

/** What the viewer reads. */
export function playerErrorText(kind: PlayerErrorKind, next: AfterFailure): string {
  const text = t(PLAYER_ERRORS[kind].text);
  return next === 'toldNoneLeft' ? noSourceLeftText(text) : text;
}

/** Keeps the reason's first sentence only: its second would tell the viewer to try another source. */
export function noSourceLeftText(reason: string | null | undefined): string {
  const sentence = (reason ?? '')
    .trim()
    .split(/[.!?](?:\s|$)/, 1)[0]!
    .replace(/[.\s]+$/, '');
  return sentence
    ? t('{r}. No other source could play it, pick one from the list.', { r: sentence })
    : t('No source could play this title, pick one from the list.');
}

/** Only to someone who has pinned the engine: otherwise the other one has had its turn. */
export function otherPlayerOffer(
  engineMode: VideoPlayerEngine,
  kind: PlayerErrorKind,
  activeEngine: EngineName,
): EngineName | undefined {
  if (engineMode === 'auto' || PLAYER_ERRORS[kind].fault !== 'file') return undefined;
  return activeEngine === 'exo' ? 'mpv' : 'exo';
}
