import { clamp } from '#/core/values/numbers';
import { isOutro, knownDuration, type SkipSegment, type SkipSegments } from './skipSegments';

const UP_NEXT_MAX_OUTRO_WINDOW_S = 300;
const OUTRO_END_ALIGN_TOLERANCE_S = 10;
const UP_NEXT_NO_OUTRO_WINDOW_S = 60;
const UP_NEXT_UNTRUSTED_OUTRO_WINDOW_S = 90;
const UP_NEXT_COUNTDOWN_S = 10;
export const UP_NEXT_ADVANCE_BEFORE_END_S = 1.5;
const TIME_TO_CHOOSE_S = 5;
/** A next-episode card isn't late if it appears this soon after `promptStart`: positions are reported at intervals. */
const LATE_REPORT_S = 2;

interface UpNextCountdownInput {
  position: number;
  duration: number;
  promptStart: number;
  fromOutro: boolean;
  /** The position at which the card appeared. */
  shownAt?: number;
}

interface UpNextCountdownState {
  counting: boolean;
  /** Null before the countdown starts. */
  secondsLeft: number | null;
  fraction: number;
  /** True when the next episode must start. */
  advance: boolean;
  /** Value of `fraction` at the end of the current second. */
  stepFraction: number;
}

const IDLE: UpNextCountdownState = { counting: false, secondsLeft: null, fraction: 0, advance: false, stepFraction: 0 };
const OVER: UpNextCountdownState = { counting: false, secondsLeft: 0, fraction: 1, advance: true, stepFraction: 1 };

const hasTimes = ({ startTime, endTime }: SkipSegment) => Number.isFinite(startTime) && Number.isFinite(endTime);

export const findEndOutro = (segments: SkipSegments, duration: number): SkipSegment | undefined =>
  segments.find(
    (segment) =>
      isOutro(segment) &&
      hasTimes(segment) &&
      segment.endTime > segment.startTime &&
      segment.startTime >= duration - UP_NEXT_MAX_OUTRO_WINDOW_S,
  );

const outroMatchesFile = ({ endTime }: SkipSegment, duration: number) =>
  endTime >= duration - OUTRO_END_ALIGN_TOLERANCE_S;

/** Drops segments with invalid times or beyond the file's end. Returns the same array if nothing is dropped. */
export function dropImpossibleSkipSegments(segments: SkipSegments, duration: number): SkipSegments {
  if (!knownDuration(duration)) return segments;
  const possible = segments.filter(
    (segment) =>
      hasTimes(segment) &&
      segment.startTime >= 0 &&
      segment.endTime >= segment.startTime &&
      segment.startTime < duration,
  );
  return possible.length === segments.length ? segments : possible;
}

/** Start of the credits if they last until the file's end, else shortly before the end. */
export function upNextPromptStart(segments: SkipSegments, duration: number): number {
  const outro = findEndOutro(dropImpossibleSkipSegments(segments, duration), duration);
  if (!outro) return duration - UP_NEXT_NO_OUTRO_WINDOW_S;
  if (outroMatchesFile(outro, duration)) return outro.startTime;
  return Math.max(outro.startTime, duration - UP_NEXT_UNTRUSTED_OUTRO_WINDOW_S);
}

/**
 * Whether an open panel delayed the next-episode card for so long that the countdown leaves no time to choose. False
 * after a seek, since the next episode then starts only after a few more seconds of playback.
 */
export const appearedTooLate = (
  { promptStart, shownAt, afterSeek }: { promptStart: number; shownAt: number; afterSeek: boolean },
  duration: number,
) =>
  !afterSeek &&
  shownAt > promptStart + LATE_REPORT_S &&
  shownAt > duration - UP_NEXT_ADVANCE_BEFORE_END_S - TIME_TO_CHOOSE_S;

/** With known credits, the countdown starts when the card appears. Otherwise it covers the file's last seconds. */
export function upNextCountdown(input: UpNextCountdownInput): UpNextCountdownState {
  const { position, duration, promptStart, fromOutro, shownAt } = input;
  if (!knownDuration(duration) || !Number.isFinite(position)) return IDLE;
  const advancePoint = duration - UP_NEXT_ADVANCE_BEFORE_END_S;
  const shown = shownAt !== undefined && Number.isFinite(shownAt) ? shownAt : promptStart;
  const start = fromOutro ? Math.max(promptStart, shown) : advancePoint - UP_NEXT_COUNTDOWN_S;
  const end = Math.min(start + UP_NEXT_COUNTDOWN_S, advancePoint);
  if (position >= end) return OVER;
  if (position < start) return IDLE;
  const span = end - start;
  const secondsLeft = Math.ceil(end - position);
  return {
    counting: true,
    secondsLeft,
    fraction: clamp((position - start) / span, 0, 1),
    advance: false,
    stepFraction: clamp(1 - (secondsLeft - 1) / span, 0, 1),
  };
}
