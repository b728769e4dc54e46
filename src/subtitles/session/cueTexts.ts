import type { Clock } from '#/core/clock';
import type { VideoEvents } from '#/platform/video/videoView';
import { assEventsToCueText } from '../cues/parseAss';
import {
  type CueText,
  cueLookupTime,
  cueTextAt,
  NO_CUE_TEXT,
  nextCueChange,
  type SubtitleCue,
  sameCueText,
} from '../cues/subtitleCues';
import type { TrackPlayback } from '../trackTypes';

/** Text changes beyond this time need no timer, since the player reports its position again before then. */
const TIMER_REACH_MS = 1000;
const TIMER_SLACK_MS = 5;
/**
 * For this long after a change of track, the view may briefly report empty text. The previous text then stays for
 * `CLEAR_DELAY_MS`, so that it doesn't flicker.
 */
const TRACK_CHANGE_MS = 2000;
const CLEAR_DELAY_MS = 500;

/**
 * A playback report that arrived at `at`. Playback was then `ran` seconds past `time`, since the report of a pause may
 * repeat the previous position.
 */
export interface TimestampedPlayback extends TrackPlayback {
  at: number;
  ran: number;
}

const rateOf = ({ paused, rate }: TrackPlayback) => (paused ? 0 : rate > 0 ? rate : 1);

export const secondsSinceReport = (playback: TimestampedPlayback, now: number): number =>
  playback.ran + ((now - playback.at) / 1000) * rateOf(playback);

/** The text of a cue list at the current position. A timer bridges the time between two position reports. */
export function createCueText(clock: Clock, onChange: () => void) {
  let endTimer = () => {};
  return {
    stop: () => endTimer(),
    read(cues: readonly SubtitleCue[], offset: number, playback: TimestampedPlayback): CueText {
      endTimer();
      const rate = rateOf(playback);
      const time = cueLookupTime(playback.time + secondsSinceReport(playback, clock.now()), offset);
      const next = rate === 0 ? null : nextCueChange(cues, time);
      const inMs = next === null ? TIMER_REACH_MS : ((next - time) * 1000) / rate;
      if (inMs < TIMER_REACH_MS) endTimer = clock.after(inMs + TIMER_SLACK_MS, onChange);
      return cueTextAt(cues, time);
    },
  };
}

/** The text of the video's own track, as reported by the view. */
export function createEmbeddedText(clock: Clock, onChange: () => void) {
  let shown = NO_CUE_TEXT;
  let trackChangedAt = clock.now();
  let endTimer = () => {};

  function show(text: CueText): void {
    shown = text;
    onChange();
  }

  return {
    text: () => shown,
    clear(): void {
      endTimer();
      shown = NO_CUE_TEXT;
    },
    noteTrackChange(): void {
      trackChangedAt = clock.now();
    },
    take({ text, topText, ass, assHeader = '' }: VideoEvents['onTimedText']): void {
      const next = assEventsToCueText(ass ?? '', assHeader) ?? { bottom: text || null, top: topText || null };
      endTimer();
      const waits = sameCueText(next, NO_CUE_TEXT) && clock.now() - trackChangedAt <= TRACK_CHANGE_MS;
      if (waits) endTimer = clock.after(CLEAR_DELAY_MS, () => show(NO_CUE_TEXT));
      else show(next);
    },
  };
}
