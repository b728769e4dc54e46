import { clamp, parseNumber } from '#/core/values/numbers';
import { type HistoryItem, historyItemKey } from './historyItem';
import { isWatchedRow } from './watchedRule';
import { WATCHED_RATIO } from './watchedThreshold';

const MIN_HISTORY_SAVE_SECONDS = 1;
export const MIN_HISTORY_DURATION_SECONDS = 60;
/** From this progress on, a title counts as finished, and its position is no longer saved. */
export const WATCHED_PROGRESS_PERCENT = 95;
export const STARTED_RATIO = 0.02;
/** A video that is shorter than this part of the title's length counts as a placeholder clip, not as the title. */
const PLACEHOLDER_RATIO = 0.2;
const PLACEHOLDER_MIN_REFERENCE_SECONDS = 600;
/** How much of a known duration counts as the title's minimum length. Its other files may be much shorter. */
const MAX_COUNTED_SECONDS = 900;
/** Few films and episodes have less. */
const MIN_BYTES_PER_SECOND = 300_000;

export const historyDurationSeconds = ({ duration }: Pick<HistoryItem, 'duration'>): number =>
  Math.max(0, Math.round(parseNumber(duration) ?? 0));

export function historyProgressSeconds(row: Pick<HistoryItem, 'currentTime' | 'progress' | 'duration'>): number {
  const duration = historyDurationSeconds(row);
  const position = parseNumber(row.currentTime);
  if (position !== undefined && position > 0) {
    return duration > 0 ? Math.min(Math.round(position), duration) : Math.round(position);
  }
  return duration > 0 ? clamp(Math.round(((parseNumber(row.progress) ?? 0) / 100) * duration), 0, duration) : 0;
}

export function calculateProgressPercent(position: number, duration: number): number {
  if (!Number.isFinite(position) || !Number.isFinite(duration) || duration <= 0) return 0;
  return clamp((position / duration) * 100, 0, 100);
}

/** An unknown progress counts as started. */
export function isStartedPercent(percent: unknown): boolean {
  const number = parseNumber(percent);
  return number === undefined || number / 100 >= STARTED_RATIO;
}

/** The row's position as a part of its duration. */
function positionShare(row: HistoryItem): number | undefined {
  const duration = historyDurationSeconds(row);
  const position = parseNumber(row.currentTime);
  return duration > 0 && position !== undefined && position > 0 ? position / duration : undefined;
}

/** For a watched title: whether the position shows that it is being watched again. */
const isWithin = (share: number | undefined) => share !== undefined && share >= STARTED_RATIO && share < WATCHED_RATIO;

export function isStartedHistoryItem(row: HistoryItem): boolean {
  if (historyDurationSeconds(row) === 0 || isWatchedRow(row)) return true;
  const share = positionShare(row);
  return share === undefined ? isStartedPercent(row.progress ?? 0) : share >= STARTED_RATIO;
}

export function isSaveablePlaybackProgress(position: number, duration: number): boolean {
  return (
    Number.isFinite(position) &&
    Number.isFinite(duration) &&
    duration >= MIN_HISTORY_DURATION_SECONDS &&
    position >= MIN_HISTORY_SAVE_SECONDS &&
    (position / duration) * 100 < WATCHED_PROGRESS_PERCENT
  );
}

/** Whether the row is sent to the backend: not if it is very short or without progress. */
export const isPushableHistoryItem = (row: HistoryItem): boolean =>
  historyDurationSeconds(row) >= MIN_HISTORY_DURATION_SECONDS && historyProgressSeconds(row) > 0;

/**
 * A watched row that is played again stays watched, and gets the new position. It keeps the longer of the two durations,
 * unless the old one was only guessed for a mark.
 */
export function applyLocalRewatchSave(previous: HistoryItem | undefined, next: HistoryItem): HistoryItem {
  if (!isWatchedRow(previous) || !previous || isWatchedRow(next)) return next;
  const { progress, progressSeconds, durationSeconds } = previous;
  const before = parseNumber(previous.duration) ?? 0;
  // Leaves out the old `progressSeconds`, which don't fit the new duration.
  if (previous.isMark || (parseNumber(next.duration) ?? 0) > before) return { ...next, progress: 100 };
  return {
    ...next,
    progress,
    duration: before > 0 ? before : next.duration,
    ...(progressSeconds != null && { progressSeconds }),
    ...(durationSeconds != null && { durationSeconds }),
  };
}

export function isMovieRewatchResume(row: HistoryItem): boolean {
  const isMovie = row.type !== 'series' && row.season == null && row.episode == null;
  return isMovie && isWatchedRow(row) && isWithin(positionShare(row));
}

type EpisodeNumbers = Pick<HistoryItem, 'season' | 'episode'>;

/** For two episodes of the same series. */
export function isLaterEpisode(a: EpisodeNumbers, b: EpisodeNumbers): boolean {
  const seasons = (parseNumber(a.season) ?? -1) - (parseNumber(b.season) ?? -1);
  return seasons > 0 || (seasons === 0 && (parseNumber(a.episode) ?? -1) > (parseNumber(b.episode) ?? -1));
}

/** Undefined to play from the start. */
export function resumeSecondsFor(row: HistoryItem | null | undefined): number | undefined {
  if (!row || !isWatchedRow(row)) return row?.currentTime;
  return isWithin(positionShare(row)) ? row.currentTime : undefined;
}

/**
 * The audio track chosen for this film or episode, or else the last one chosen for its series. An episode that is
 * resumed doesn't take over what was chosen for others in the meantime.
 */
export function savedAudioChoice(
  history: readonly HistoryItem[],
  title: Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>,
): string | undefined {
  const own = history.find((row) => historyItemKey(row) === historyItemKey(title));
  if (own?.audioTrackId || resumeSecondsFor(own)) return own?.audioTrackId;
  // The last saved row is first.
  return history.find(({ imdbId, audioTrackId }) => imdbId === title.imdbId && audioTrackId)?.audioTrackId;
}

export function isPlaceholderLength(duration: number, reference: number | undefined): boolean {
  if (reference === undefined || !Number.isFinite(reference) || reference < PLACEHOLDER_MIN_REFERENCE_SECONDS) {
    return false;
  }
  return Number.isFinite(duration) && duration > 0 && duration < reference * PLACEHOLDER_RATIO;
}

/** Parses a catalogue's runtime, such as "1h 30m", "45 min" or "90". */
export function runtimeSeconds(text: unknown): number | undefined {
  if (typeof text !== 'string') return undefined;
  const plain = text.trim().toLowerCase();
  const hours = Number(/(?<!\d)(\d+)\s*h/.exec(plain)?.[1] ?? 0);
  const bareMinutes = hours === 0 && /^\d+$/.test(plain) ? plain : 0;
  const minutes = Number(/(?<!\d)(\d+)\s*m/.exec(plain)?.[1] ?? bareMinutes);
  return hours * 3600 + minutes * 60 || undefined;
}

/** The minimum length of a title that was played up to `position`, in a file of `duration`. */
export const playedLength = (position: number, duration: number): number =>
  Math.max(position, Math.min(duration, MAX_COUNTED_SECONDS));

/**
 * Whether a short episode may be a clip, since both its series' runtime and its file's stated size are those of a long
 * one. It still counts as watched: some series have short episodes too, and the size may be that of a whole season.
 */
export const mayBeClip = (duration: number, runtimeText: unknown, statedBytes = 0): boolean =>
  isPlaceholderLength(
    duration,
    Math.min(runtimeSeconds(runtimeText) ?? 0, statedBytes / MIN_BYTES_PER_SECOND, MAX_COUNTED_SECONDS),
  );
