import { t } from '#/i18n/messages';
import type { MediaTrack, VideoTextTrack } from '#/platform/video/videoView';
import { normLangCode } from '../languages/languageLookup';
import type { PlayerAudioTrack, PlayerSubtitleTrack } from '../trackTypes';

const parseTagCount = (tag = ''): number | null => (/^\s*\d+\s*$/.test(tag) ? Number(tag) : null);

function parseTagDuration(tag = ''): number | null {
  const parts = /^\s*(\d+):(\d\d?):(\d\d?(?:\.\d+)?)\s*$/.exec(tag);
  return parts && Number(parts[1]) * 3600 + Number(parts[2]) * 60 + Number(parts[3]);
}

function playerTrack(track: MediaTrack, unnamed: string): PlayerAudioTrack {
  const { index, language, title, selected, supported, isForced, isDefault, isHearingImpaired } = track;
  const flags = { selected, supported, isForced, isDefault, isHearingImpaired };
  return { id: String(index), index, language: language ?? '', title: title ?? language ?? unnamed, ...flags };
}

export const playerAudioTrack = (track: MediaTrack): PlayerAudioTrack =>
  playerTrack(track, t('Track {value}', { value: String(track.index + 1) }));

/** `cueCounts` come from the file's index, keyed by track number. */
export function playerSubtitleTrack(
  track: VideoTextTrack,
  cueCounts: ReadonlyMap<number, number> | null,
): PlayerSubtitleTrack {
  const indexed = cueCounts && track.srcId ? (cueCounts.get(track.srcId) ?? 0) : null;
  return {
    ...playerTrack(track, t('Subtitle {value}', { value: String(track.index + 1) })),
    isBitmap: track.isBitmap,
    frames: parseTagCount(track.framesTag),
    lastCueSec: parseTagDuration(track.durationTag),
    cues: track.cueCount ?? indexed,
  };
}

export function trackMatchesSavedIdOrLanguage({ id, language, title }: PlayerAudioTrack, saved: string): boolean {
  const key = saved.trim().toLowerCase();
  if (!key) return false;
  return id === saved || title.toLowerCase() === key || (!!language && normLangCode(language) === normLangCode(key));
}
