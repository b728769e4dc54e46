/** What can be wrong with playback while the element reports no error. */
export type PlaybackFault = 'silent' | 'endedEarly';

/** Seconds of playing after which some sound must have been decoded. */
const SOUND_DUE_S = 0.5;

/** Stated durations are a little off at times. */
export function isNearEnd(time: number, end: number): boolean {
  return time >= end - Math.max(4, end * 0.02);
}

/** Whether the element has played for a while and decoded no sound. False in a browser that does not tell. */
export function playsSilently(element: HTMLVideoElement & { webkitAudioDecodedByteCount?: number }): boolean {
  if (element.webkitAudioDecodedByteCount !== 0) return false;
  const { played } = element;
  let seconds = 0;
  for (let index = 0; index < played.length; index++) seconds += played.end(index) - played.start(index);
  return seconds > SOUND_DUE_S;
}
