import { omitNullish } from '#/core/values/records';

interface SavedTracks {
  subtitleId?: string | null | undefined;
  subtitleOffset?: number | null | undefined;
  audioTrackId?: string | null | undefined;
}

/** Route parameters that start a film with saved audio and subtitle tracks. */
export const trackParams = ({ subtitleId, subtitleOffset, audioTrackId }: SavedTracks) =>
  omitNullish({
    initialSubtitleId: subtitleId,
    initialSubtitleOffset: subtitleOffset,
    initialAudioTrackId: audioTrackId,
  });
