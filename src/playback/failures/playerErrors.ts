import type { VideoPlayerEngine } from '#/core/settings/profileSettings';
import { type Message, message, t } from '#/i18n/messages';
import type { EngineName } from '../session/playerSession';

export type PlayerErrorCategory = 'network' | 'http' | 'timeout' | 'codec' | 'format' | 'unknown';
export type DeviceFault = 'ffmpeg_missing' | 'disk_full' | 'too_slow' | 'signed_out';
/** The `code` of a `PlayerError`. The kinds added by `PlayerErrorKind` have their own text, but a category's `code`. */
export type PlayerErrorCode = PlayerErrorCategory | 'source_unreachable' | DeviceFault;
export type PlayerErrorKind =
  PlayerErrorCode | 'mpv_unavailable' | 'file_missing' | 'whole_file_only' | 'host_failing' | 'link_failed';

interface ErrorKind {
  /** Shown to the viewer. */
  text: Message;
  /** English text for reports, if it differs from `text`. */
  reported?: string;
  /**
   * Decides which recovery is tried before the error is shown:
   * - `connection` (host or network): reopens the film until it plays, with a fresh link if the old one has expired.
   *   Another engine would fail too.
   * - `file`: switches from the "exo" engine to "mpv".
   * - `unclear` (perhaps the app): switches too, if the film hasn't loaded yet. The viewer can report the error.
   * - `device`: none, since this device lacks something.
   */
  fault: 'connection' | 'file' | 'unclear' | 'device';
  /**
   * Before playback has started, this error means a dead source, after which `failureOutcome` may choose the next one.
   */
  isDeadAtStart?: true;
}

/**
 * Why a film doesn't play. `categorizeFailure` categorizes an error, `planForError` chooses a recovery, and
 * `failureOutcome` decides what follows if none worked.
 *
 * Ordered by precision: if two kinds are known for one failure, the viewer sees the first.
 */
export const PLAYER_ERRORS: Record<PlayerErrorKind, ErrorKind> = {
  ffmpeg_missing: {
    text: message(
      'This film needs ffmpeg, which is not installed on this computer. The terminal where Kinzo runs shows how to install it. Then play the film again.',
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
      'This source has to load completely before it can play, which takes too long. Download it, or try another source.',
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
  /** The source never sent data, so the view reported no error. */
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

/** How many times in a row the app switches to another source by itself. */
const MAX_SOURCE_ADVANCES = 3;

export interface SourceInfo {
  /** Profile setting: the app may switch to the next source by itself. */
  autoSwitch: boolean;
  /** The app picked the source, not the viewer. */
  appPick: boolean;
  isLocal: boolean;
  fromMediaServer: boolean;
  inParty: boolean;
  /** The history names the release, so a search may find it under another URL. */
  canFindAgain: boolean;
  /** How many sources failed before this one. */
  failedBefore: number;
}

interface FailureInfo {
  bothEnginesFailed: boolean;
  /** The host refused or didn't respond before anything played. */
  deadAtStart: boolean;
  /** The host refused the link, or has no such file. */
  deadLink: boolean;
}

/**
 * What follows a final error: search for the same release again, play the next source, open the source list with the
 * failed source marked as dead, or show the error, with or without a note that no source is left.
 */
export type FailureOutcome = 'findAgain' | 'nextSource' | 'markedInList' | 'shown' | 'shownNoneLeft';

export function failureOutcome(source: SourceInfo, failure: FailureInfo): FailureOutcome {
  if (source.canFindAgain) return 'findAgain';
  if (source.isLocal || source.fromMediaServer || source.inParty) return 'shown';
  if (source.autoSwitch && source.appPick && (failure.bothEnginesFailed || failure.deadAtStart)) {
    return source.failedBefore < MAX_SOURCE_ADVANCES ? 'nextSource' : 'shownNoneLeft';
  }
  return failure.deadLink ? 'markedInList' : 'shown';
}

export function playerErrorText(kind: PlayerErrorKind, next: FailureOutcome): string {
  const text = t(PLAYER_ERRORS[kind].text);
  return next === 'shownNoneLeft' ? noSourceLeftText(text) : text;
}

/** Keeps only the first sentence of `reason`: its second would tell the viewer to try another source. */
export function noSourceLeftText(reason: string | null | undefined): string {
  const sentence = (reason ?? '')
    .trim()
    .split(/[.!?](?:\s|$)/, 1)[0]!
    .replace(/[.\s]+$/, '');
  return sentence
    ? t('{r}. No other source could play it, pick one from the list.', { r: sentence })
    : t('No source could play this title, pick one from the list.');
}

/** The engine to offer if the one chosen in Settings has failed. In "auto" mode, both have been tried. */
export function otherPlayerOffer(
  engineMode: VideoPlayerEngine,
  kind: PlayerErrorKind,
  activeEngine: EngineName,
): EngineName | undefined {
  if (engineMode === 'auto' || PLAYER_ERRORS[kind].fault !== 'file') return undefined;
  return activeEngine === 'exo' ? 'mpv' : 'exo';
}
