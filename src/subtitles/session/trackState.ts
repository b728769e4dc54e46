import { shallow } from 'zustand/vanilla/shallow';
import type { AudioChoice } from '../choice/audioChoice';
import { currentOffset, isAutoPicked, type SubtitleChoice } from '../choice/subtitleChoice';
import { effectiveSubtitleOffset, subtitleTimingSupport } from '../timing/subtitleOffset';
import type { TrackInput, TrackState } from '../trackTypes';

type Given = Pick<
  TrackState,
  'audioTracks' | 'subtitleTracks' | 'onlineSubtitles' | 'activeCue' | 'subtitleSyncActive' | 'subtitleSyncNoticeId'
>;

/** Derives the published state from the two choices. */
export function trackStateOf(input: TrackInput, audio: AudioChoice, choice: SubtitleChoice, given: Given): TrackState {
  const { selection } = choice;
  const isOnline = selection.kind === 'online';
  const markedId = given.subtitleTracks.find(({ selected }) => selected)?.id ?? null;
  const selectedSubtitleId =
    selection.kind === 'embedded' ? selection.track.id : { off: 'off', online: null, none: markedId }[selection.kind];
  const track = given.subtitleTracks.find(({ id }) => id === selectedSubtitleId);
  const isOff = selectedSubtitleId === null || selectedSubtitleId === 'off';
  const support = subtitleTimingSupport({
    source: isOnline ? 'addon' : isOff ? 'off' : 'embedded',
    engine: input.engine,
    isBitmap: track?.isBitmap,
  });
  const subtitleOffset = currentOffset(choice);
  const appliedSubtitleOffset = effectiveSubtitleOffset(subtitleOffset, support);
  return {
    ...given,
    selectedAudioTrackId: audio.id ?? given.audioTracks.find(({ selected }) => selected)?.id ?? null,
    audioChosenByViewer: audio.byViewer,
    selectedSubtitleId,
    subtitleAutoPicked: isAutoPicked(choice),
    activeOnlineSubIdx: isOnline ? given.onlineSubtitles.indexOf(selection.entry) : null,
    subtitleOffset,
    subtitleTimingSupport: support,
    appliedSubtitleOffset,
    subtitleKind: track?.isBitmap ? 'image' : track || isOnline ? 'text' : 'none',
    selectedAudioTrack:
      audio.id === null
        ? { type: 'language', value: input.settings.audioLanguage }
        : { type: 'index', value: Number(audio.id) },
    selectedTextTrack:
      selection.kind === 'embedded' ? { type: 'index', value: selection.track.index } : { type: 'disabled' },
    // The app draws online subtitles itself, with their offset, so the video view needs no delay for them.
    subtitleDelayMs: isOnline ? 0 : Math.round(appliedSubtitleOffset * 1000),
  };
}

/**
 * Returns the fields of `after` that differ from `before`. Arrays and objects with the same content count as equal, so
 * that the store keeps the old ones and their views don't re-render.
 */
export const changedFields = (before: TrackState, after: TrackState): Partial<TrackState> =>
  Object.fromEntries(
    Object.entries(after).filter(([name, value]) => !shallow(value, before[name as keyof TrackState])),
  );
