import { normLangCode } from '../languages/languageLookup';
import type { PlayerAudioTrack } from '../trackTypes';
import { type ChosenTracks, findSavedTrack } from './chosenTracks';
import { isCommentary } from './embeddedTrackKind';

export interface AudioChoice {
  /** Null leaves the choice to the video view. */
  id: string | null;
  /** Chosen now, or the last time that the title played. */
  byViewer: boolean;
  saved: string | null;
  /** What the next list of tracks is searched for. */
  pending: 'restore' | 'language' | null;
}

export const audioStartState = (saved: string | null | undefined): AudioChoice => ({
  id: null,
  byViewer: false,
  saved: saved || null,
  pending: saved ? 'restore' : 'language',
});

/** A track without a tag may name its language in its title: "English 5.1". */
function languageOf({ language, title }: PlayerAudioTrack): string | undefined {
  const tagged = normLangCode(language);
  if (tagged && tagged !== 'und') return tagged;
  return [title.trim().split(/[\s([,/-]/)[0], title].map(normLangCode).find((code) => /^[a-z]{2}$/.test(code));
}

/**
 * Null when what plays is right already, or nothing is better. In a foreign film the makers' commentary is often all that
 * there is in the viewer's language. The view takes it then, as it knows languages alone, and the film's own sound is better.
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
  // Who chose the audio description does not want the makers' commentary in its place.
  const isWanted = ({ title }: PlayerAudioTrack) => !isCommentary(title) || title === recall(saved).title;
  const restored = findSavedTrack(tracks, saved.replace(/^audio:/, ''), () => recall(saved), isWanted);
  if (restored) return audioByViewer(choice, restored.id);
  return { ...choice, id: autoSelectAudioTrack(tracks, language) ?? choice.id, pending: null };
}

export const audioByViewer = (choice: AudioChoice, id: string): AudioChoice => ({
  ...choice,
  id,
  byViewer: true,
  pending: null,
});

/** The other engine may play tracks that the first could not. The viewer's own choice stands. */
export const audioForOtherEngine = (choice: AudioChoice): AudioChoice =>
  choice.byViewer || choice.pending ? choice : { ...choice, pending: 'language' };

/** By language rather than by place, which differs between two releases of a title. */
export function audioValueToSave({ id, byViewer, saved }: AudioChoice, tracks: readonly PlayerAudioTrack[]) {
  if (!byViewer) return saved ?? undefined;
  const track = tracks.find((one) => one.id === id);
  const name = track?.language || track?.title;
  return name ? `audio:${name}` : (id ?? undefined);
}
