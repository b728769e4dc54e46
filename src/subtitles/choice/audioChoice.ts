import { normLangCode } from '../languages/languageLookup';
import type { PlayerAudioTrack } from '../trackTypes';
import { type ChosenTracks, findSavedTrack } from './chosenTracks';
import { isCommentary } from './embeddedTrackKind';

export interface AudioChoice {
  /** Null leaves the choice to the video view. */
  id: string | null;
  /** Chosen by the user, now or in the title's last playback. */
  byViewer: boolean;
  /** The value to save. */
  saved: string | null;
  /** What to look for in the next list of tracks: the saved track, or one in the preferred language. */
  pending: 'restore' | 'language' | null;
}

export const audioStartState = (saved: string | null | undefined): AudioChoice => ({
  id: null,
  byViewer: false,
  saved: saved || null,
  pending: saved ? 'restore' : 'language',
});

/** The language in the track's tag, or else in its title, such as "English 5.1". */
function languageOf({ language, title }: PlayerAudioTrack): string | undefined {
  const tagged = normLangCode(language);
  if (tagged && tagged !== 'und') return tagged;
  return [title.trim().split(/[\s([,/-]/)[0], title].map(normLangCode).find((code) => /^[a-z]{2}$/.test(code));
}

/**
 * Returns the id of a better track, or null to keep the current one. The video view only compares languages, so it may
 * select commentary. This is replaced by a regular track in the preferred language, or else by the default track.
 */
function autoSelectAudioTrack(tracks: readonly PlayerAudioTrack[], audioLanguage: string): string | null {
  const wanted = normLangCode(audioLanguage);
  const ofFilm = tracks.filter((track) => track.supported && !isCommentary(track.title));
  const inLanguage = ofFilm.filter((track) => languageOf(track) === wanted);
  const current = tracks.find((track) => track.selected) ?? tracks[0];
  if (!current || inLanguage.includes(current)) return null;
  const own = isCommentary(current.title) ? (ofFilm.find((track) => track.isDefault) ?? ofFilm[0]) : undefined;
  return (inLanguage[0] ?? own)?.id ?? null;
}

export function audioForTracks(
  choice: AudioChoice,
  tracks: readonly PlayerAudioTrack[],
  language: string,
  recall: (saved: string) => ReturnType<ChosenTracks['read']>,
): AudioChoice {
  if (!choice.pending || tracks.length === 0) return choice;
  const saved = (choice.pending === 'restore' && choice.saved) || '';
  // After a change of engine, the track usually has the same index, but not if only one engine lists all bitrates.
  const hasSameIndex = ({ id }: PlayerAudioTrack) => id === choice.id;
  const chosenTitle = recall(saved).title;
  // Audio descriptions count as commentary. Such a track is only restored if it has the title of the saved one, or its
  // index in another engine.
  const isWanted = (track: PlayerAudioTrack) =>
    !isCommentary(track.title) || track.title === chosenTitle || (isCommentary(chosenTitle) && hasSameIndex(track));
  const wanted = tracks.filter(isWanted).toSorted((a, b) => Number(hasSameIndex(b)) - Number(hasSameIndex(a)));
  const restored = findSavedTrack(wanted, saved.replace(/^audio:/, ''), () => recall(saved));
  if (restored) return withViewerAudio(restored);
  return { ...choice, id: autoSelectAudioTrack(tracks, language) ?? choice.id, pending: null };
}

/** Saves the track's language, not its id, which may differ in another release. */
export const withViewerAudio = ({ id, language, title }: PlayerAudioTrack): AudioChoice => ({
  id,
  byViewer: true,
  saved: language || title ? `audio:${language || title}` : id,
  pending: null,
});

/** Finds the track again after a change of engine, which may list or support others. */
export const audioForOtherEngine = (choice: AudioChoice): AudioChoice =>
  choice.pending ? choice : { ...choice, pending: choice.byViewer ? 'restore' : 'language' };
