import { preferring } from '#/core/values/preferring';
import { sha256Hex } from '#/core/values/sha256';
import { canonicalSubtitleLanguage, subtitleLanguageIso1, subtitleLanguageMatches } from '../languages/languageLookup';
import type { StoredEntries } from '../storedEntries';
import type { OnlineSubtitle, PlayerAudioTrack } from '../trackTypes';
import { isHearingImpairedTitle } from './embeddedTrackKind';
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
 *
 * For an online subtitle, the saved choice contains an id, and `fileEntries` the id's language. The languages are stored
 * separately, since the many files of a long series would displace the tracks of other titles.
 */
export const createChosenTracks = (entries: StoredEntries, fileEntries: StoredEntries) => {
  const keyOf = (titleId: string, saved: string) => sha256Hex(`${titleId}|${withPlainLanguage(saved)}`).slice(0, 16);
  return {
    read(titleId: string, saved: string): ChosenTrack {
      const { title, isFull } = entries.read(keyOf(titleId, saved));
      return { title: typeof title === 'string' ? title : '', isFull: isFull !== false };
    },
    write(titleId: string, saved: string, { title, isFull }: ChosenTrack): void {
      entries.write(keyOf(titleId, saved), { title, isFull });
    },
    readFileLanguage(titleId: string, saved: string): string | undefined {
      const { language } = fileEntries.read(keyOf(titleId, saved));
      return typeof language === 'string' ? language : undefined;
    },
    writeFileLanguage(titleId: string, saved: string, language: string): void {
      fileEntries.write(keyOf(titleId, saved), { language });
    },
  };
};

export type ChosenTracks = ReturnType<typeof createChosenTracks>;

/**
 * Finds the best track for a saved choice. Tracks that are as complete as the chosen one come first, then those with
 * its title, then the exact language before related ones, then those that are for the hearing impaired if it was.
 */
export function findSavedTrack<Track extends PlayerAudioTrack>(
  tracks: readonly Track[],
  saved: string,
  recall: () => ChosenTrack,
  isFull: (track: Track) => boolean = () => true,
): Track | undefined {
  const fitting = tracks.filter((track) => trackMatchesSavedIdOrLanguage(track, saved));
  if (fitting.length === 0) return undefined;
  const chosen = recall();
  const code = canonicalSubtitleLanguage(saved);
  const isSdh = isHearingImpairedTitle(chosen.title);
  const alike = preferring(fitting, (track) => isFull(track) === chosen.isFull);
  const named = preferring(alike, ({ title }) => title === chosen.title);
  const exact = preferring(named, ({ language }) => canonicalSubtitleLanguage(language) === code);
  return preferring(exact, ({ title }) => !chosen.title || isHearingImpairedTitle(title) === isSdh)[0];
}

/** Identifies a subtitle's source and kind, which are the same for all episodes of a series. */
export const subtitleSourceKey = ({ sourceAddonId, hearing_impaired }: OnlineSubtitle): string =>
  hearing_impaired ? `${sourceAddonId} HI` : sourceAddonId;

/**
 * Finds a subtitle in the saved language for another episode, which has other files. Files that are as complete as the
 * chosen one come first, then the exact language, then those of its source and kind.
 */
export function findSubtitleInLanguage(
  files: readonly OnlineSubtitle[],
  language: string,
  recall: () => ChosenTrack,
): OnlineSubtitle | undefined {
  const fitting = files.filter(({ languageCode }) => subtitleLanguageMatches(languageCode, language));
  if (fitting.length === 0) return undefined;
  const chosen = recall();
  const alike = preferring(fitting, ({ partialKind }) => !partialKind === chosen.isFull);
  const exact = preferring(alike, ({ languageCode }) => languageCode === language);
  return preferring(exact, (file) => subtitleSourceKey(file) === chosen.title)[0];
}
