/** What can be wrong with playback while the element reports no error. */
export type PlaybackFault = 'silent' | 'endedEarly';

/** Seconds of playing after which some sound must have been decoded. */
const SOUND_DUE_S = 0.5;

/** Stated durations are a little off at times. Nothing is near the end of what has none. */
export function isNearEnd(time: number, end: number): boolean {
  return time >= end - Math.max(4, end * 0.02);
}

interface SoundInfo {
  /** Chromium and Safari. */
  webkitAudioDecodedByteCount?: number;
  /** Firefox, which leaves out a track that it can't decode in this container. */
  mozHasAudio?: boolean;
}

/** Whether the element has played for a while without any sound. */
export function playsSilently(element: HTMLVideoElement & SoundInfo): boolean {
  if (element.webkitAudioDecodedByteCount !== 0 && element.mozHasAudio !== false) return false;
  const { played } = element;
  let seconds = 0;
  for (let index = 0; index < played.length; index++) seconds += played.end(index) - played.start(index);
  return seconds > SOUND_DUE_S;
}
