import { omitNullish } from '#/core/values/records';

interface SavedTracks {
  subtitleId?: string | null | undefined;
  subtitleOffset?: number | null | undefined;
  audioTrackId?: string | null | undefined;
}

/** The sound and subtitles of a film that was left, for the one that begins with them. */
export const trackParams = ({ subtitleId, subtitleOffset, audioTrackId }: SavedTracks) =>
  omitNullish({
    initialSubtitleId: subtitleId,
    initialSubtitleOffset: subtitleOffset,
    initialAudioTrackId: audioTrackId,
  });
