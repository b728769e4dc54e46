import { AT_END_S } from '#/playback/engine/engineTransitions';
import type { PlayerEngineState } from '#/playback/engineTypes';

const MIN_FILM_S = 60;
/** Positions further beyond the end are ignored as wrong. */
export const PAST_END_TOLERANCE_S = 2;

export const isAtEndOfFilm = ({ time, duration, isLive }: Pick<PlayerEngineState, 'time' | 'duration' | 'isLive'>) =>
  !isLive && duration > MIN_FILM_S && time >= duration - AT_END_S && time <= duration + PAST_END_TOLERANCE_S;
