import { sha256Hex } from '#/core/values/sha256';
import { canonicalSubtitleLanguage, subtitleLanguageIso1, subtitleLanguageMatches } from '../languages/languageLookup';
import type { StoredEntries } from '../storedEntries';
import type { OnlineSubtitle, PlayerAudioTrack } from '../trackTypes';
import { trackMatchesSavedIdOrLanguage } from './playerTracks';

/** Distinguishes a chosen track from others in its language. */
interface ChosenTrack {
  title: string;
  /** Whether the track contains all dialogue. Always true for audio. */
  isFull: boolean;
}

/** Maps all codes of a language to one, since one release may use "ja" and the next "jpn". */
function withPlainLanguage(saved: string): string {
  const [, kind = '', name = ''] = /^(\w+:)?(.*)$/s.exec(saved) ?? [];
  return kind + (canonicalSubtitleLanguage(subtitleLanguageIso1(name)) ?? name);
}

/**
 * Remembers on this device which track was chosen for a film or series. The saved choice itself only contains a
 * language, so that it also fits other devices and releases.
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
 * Finds the best track for a saved choice. Tracks that are as complete as the chosen one come first, then those with
 * its title, then the exact language before related ones.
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

/** Identifies a subtitle's source and kind, which are the same for all episodes of a series. */
export const subtitleSourceKey = ({ sourceAddonId, hearing_impaired }: OnlineSubtitle): string =>
  hearing_impaired ? `${sourceAddonId} HI` : sourceAddonId;

/**
 * Finds a subtitle in the saved language for another episode, which has other files. Prefers the exact language, then a
 * file of the same source and kind as the chosen one.
 */
export function findSubtitleInLanguage(
  files: readonly OnlineSubtitle[],
  language: string,
  recall: () => ChosenTrack,
): OnlineSubtitle | undefined {
  const exact = files.filter(({ languageCode }) => languageCode === language);
  const fitting =
    exact.length > 0 ? exact : files.filter((file) => subtitleLanguageMatches(file.languageCode, language));
  if (fitting.length < 2) return fitting[0];
  const { title } = recall();
  return fitting.find((file) => subtitleSourceKey(file) === title) ?? fitting[0];
}
