import { omitNullish } from '#/core/values/records';

interface SavedTracks {
  subtitleId?: string | null;
  subtitleOffset?: number | null;
  audioTrackId?: string | null;
}

/** Route parameters that start a film with saved audio and subtitle tracks. */
export const trackParams = ({ subtitleId, subtitleOffset, audioTrackId }: SavedTracks) =>
  omitNullish({
    initialSubtitleId: subtitleId,
    initialSubtitleOffset: subtitleOffset,
    initialAudioTrackId: audioTrackId,
  });
