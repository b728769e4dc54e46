import type { FilmContents } from '../../../device/films/wire';
import type { MediaTrack, SelectedTrack, VideoTextTrack } from './videoView';

/** The language without region or spelling variants: "ger", "deu" and "de-AT" are all "de". */
export function primaryLanguage(code: string | undefined): string | null {
  try {
    return code ? (Intl.getCanonicalLocales(code.replace('_', '-'))[0]?.split('-')[0] ?? null) : null;
  } catch {
    return null;
  }
}

interface Track {
  language?: string;
  isDefault: boolean;
}

/** Index of the requested audio track, else of the film's default. -1 if there are no tracks. */
export function chooseAudio(tracks: readonly Track[], selection: SelectedTrack | undefined): number {
  if (selection?.type === 'index' && tracks[Number(selection.value)]) return Number(selection.value);
  const wanted = selection?.type === 'language' ? primaryLanguage(String(selection.value)) : null;
  const inLanguage = (track: Track) => wanted !== null && primaryLanguage(track.language) === wanted;
  const own = tracks.findIndex((track) => track.isDefault);
  if (own !== -1 && inLanguage(tracks[own]!)) return own;
  const match = tracks.findIndex(inLanguage);
  return match !== -1 ? match : own !== -1 ? own : Math.min(0, tracks.length - 1);
}

/** Index of the requested text track, or -1. Without a request, none is shown. */
export function chooseText(tracks: readonly Track[], selection: SelectedTrack | undefined): number {
  if (selection?.type === 'index') return tracks[Number(selection.value)] ? Number(selection.value) : -1;
  if (selection?.type !== 'language') return -1;
  const wanted = primaryLanguage(String(selection.value));
  return tracks.findIndex((track) => wanted !== null && primaryLanguage(track.language) === wanted);
}

/** All tracks count as supported, since the "mpv" engine converts what the browser can't decode. */
export function listAudio(contents: FilmContents, selected: number): MediaTrack[] {
  return contents.audio.map(({ language, title, isDefault, isForced, isHearingImpaired }, index) => ({
    index,
    language,
    title,
    selected: index === selected,
    supported: true,
    isForced,
    isDefault,
    isHearingImpaired,
  }));
}

export function listText(contents: FilmContents, selected: number, showsBitmaps: boolean): VideoTextTrack[] {
  return contents.text.map((track, index) => ({
    index,
    language: track.language,
    title: track.title,
    selected: index === selected,
    supported: showsBitmaps || !track.isBitmap,
    isForced: track.isForced,
    isDefault: track.isDefault,
    isHearingImpaired: track.isHearingImpaired,
    isBitmap: track.isBitmap,
    framesTag: track.framesTag,
    durationTag: track.durationTag,
    srcId: track.trackId,
  }));
}
