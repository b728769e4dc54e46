import { sha256Hex } from '#/core/values/sha256';
import { canonicalSubtitleLanguage, subtitleLanguageIso1, subtitleLanguageMatches } from '../languages/languageLookup';
import type { StoredEntries } from '../storedEntries';
import type { OnlineSubtitle, PlayerAudioTrack } from '../trackTypes';
import { trackMatchesSavedIdOrLanguage } from './playerTracks';

/** What tells a chosen track from the others of its language. */
interface ChosenTrack {
  title: string;
  /** It carries all of the dialogue, as every sound track does. */
  isFull: boolean;
}

/** One language for all its codes: the next release may say "ja" or "pt-BR" where this one says "jpn" or "por". */
function withPlainLanguage(saved: string): string {
  const [, kind = '', name = ''] = /^(\w+:)?(.*)$/s.exec(saved) ?? [];
  return kind + (canonicalSubtitleLanguage(subtitleLanguageIso1(name)) ?? name);
}

/**
 * The tracks that were chosen on this device, by the film or the series and the saved choice. That names only a language,
 * by which a track is found on other devices and in other releases.
 */
export const createChosenTracks = (entries: StoredEntries) => {
  const keyOf = (titleId: string, saved: string) => sha256Hex(`${titleId}|${withPlainLanguage(saved)}`).slice(0, 16);
  return {
    read(titleId: string, saved: string): ChosenTrack {
      const { title, isFull } = entries.read(keyOf(titleId, saved));
      return { title: typeof title === 'string' ? title : '', isFull: isFull !== false };
    },
    write(titleId: string, saved: string, { title, isFull }: ChosenTrack): void {
      entries.write(keyOf(titleId, saved), { title, isFull });
    },
  };
};

export type ChosenTracks = ReturnType<typeof createChosenTracks>;

/**
 * Among those that the saved choice fits, full dialogue comes first unless it was not chosen, then the same title, and then
 * the language itself before a related one.
 */
export function findSavedTrack<Track extends PlayerAudioTrack>(
  tracks: readonly Track[],
  saved: string,
  recall: () => ChosenTrack,
  isFull: (track: Track) => boolean = () => true,
): Track | undefined {
  const fitting = tracks.filter((track) => trackMatchesSavedIdOrLanguage(track, saved));
  if (fitting.length < 2) return fitting[0];
  const chosen = recall();
  const alike = fitting.filter((track) => isFull(track) === chosen.isFull);
  const candidates = alike.length > 0 ? alike : fitting;
  const named = candidates.filter(({ title }) => title === chosen.title);
  const best = named.length > 0 ? named : candidates;
  const code = canonicalSubtitleLanguage(saved);
  return best.find(({ language }) => canonicalSubtitleLanguage(language) === code) ?? best[0];
}

/** What two episodes' files share when they come from one place. */
export const fileKindOf = ({ sourceAddonId, hearing_impaired }: OnlineSubtitle): string =>
  hearing_impaired ? `${sourceAddonId} HI` : sourceAddonId;

/** Another episode has other files. The one like the chosen file comes first, and the language itself before a related one. */
export function findSavedLanguage(
  files: readonly OnlineSubtitle[],
  language: string,
  recall: () => ChosenTrack,
): OnlineSubtitle | undefined {
  const exact = files.filter(({ languageCode }) => languageCode === language);
  const fitting =
    exact.length > 0 ? exact : files.filter((file) => subtitleLanguageMatches(file.languageCode, language));
  if (fitting.length < 2) return fitting[0];
  const { title } = recall();
  return fitting.find((file) => fileKindOf(file) === title) ?? fitting[0];
}
