/** Playback problems that the element doesn't report as errors. */
export type PlaybackFault = 'silent' | 'endedEarly';

/** Seconds of playback after which some sound must have been decoded. */
const SOUND_DUE_S = 0.5;

/** Allows for stated durations that are slightly off. Always false for an infinite `end`. */
export function isNearEnd(time: number, end: number): boolean {
  return time >= end - Math.max(4, end * 0.02);
}

interface SoundInfo {
  /** In Chromium. */
  webkitAudioDecodedByteCount?: number;
  /** In Firefox. Also false if the film has sound, but Firefox can't decode it in the file's container. */
  mozHasAudio?: boolean;
}

export function playsSilently(element: HTMLVideoElement & SoundInfo): boolean {
  if (element.webkitAudioDecodedByteCount !== 0 && element.mozHasAudio !== false) return false;
  const { played } = element;
  let seconds = 0;
  for (let index = 0; index < played.length; index++) seconds += played.end(index) - played.start(index);
  return seconds > SOUND_DUE_S;
}
