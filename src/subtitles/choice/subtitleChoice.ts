import { offsetForSelection, type SubtitleOffsetState, savedSubtitleOffsetKey } from '../timing/subtitleOffset';
import type { OnlineSubtitle, PlayerSubtitleTrack, TrackInput } from '../trackTypes';

export type SubtitleSelection =
  | { kind: 'none' }
  | { kind: 'off' }
  | { kind: 'embedded'; track: PlayerSubtitleTrack }
  | { kind: 'online'; entry: OnlineSubtitle };

/** The selected subtitle, its origin and its offset. They are in one object, so that they change together. */
export interface SubtitleChoice {
  selection: SubtitleSelection;
  origin: 'none' | 'auto' | 'user' | 'restored' | 'off-by-default';
  /** A saved choice whose subtitle hasn't been found yet. null once it is restored or the user chooses a subtitle. */
  toRestore: string | null;
  offset: SubtitleOffsetState;
  /** The choice that this one replaces, since its file was refused. */
  refused?: SubtitleChoice | undefined;
}

/** The choice before a refused file was replaced. It stays saved, and is in use again if the replacement fails too. */
export const wantedChoice = (choice: SubtitleChoice): SubtitleChoice => choice.refused ?? choice;

/** `embeddedOffset` was remembered for this video's embedded tracks. It applies if no choice was saved. */
export function subtitleStartState(input: TrackInput, embeddedOffset: number): SubtitleChoice {
  const { initialSubtitleId, initialSubtitleOffset, settings, sourceSwitchSave, mediaServer } = input;
  const offset = initialSubtitleId
    ? { value: initialSubtitleOffset || 0, owner: savedSubtitleOffsetKey(initialSubtitleId) }
    : { value: embeddedOffset, owner: 'embedded' };
  const off = { selection: { kind: 'off' }, toRestore: null, offset } as const;
  // A burned-in subtitle replaces the one rendered by the player. "off" isn't saved then, since the next playback begins
  // without a burned-in subtitle.
  const isBurnedIn = mediaServer?.subtitleStreamIndex !== undefined;
  if (isBurnedIn || (settings.subtitlesOffByDefault && !(sourceSwitchSave && initialSubtitleId)))
    return { ...off, origin: 'off-by-default' };
  if (initialSubtitleId === 'off') return { ...off, origin: 'restored' };
  return { selection: { kind: 'none' }, origin: 'none', toRestore: initialSubtitleId || null, offset };
}

function subtitleOffsetKey(selection: SubtitleSelection): string | null {
  if (selection.kind === 'online') return `addon:${selection.entry.id}`;
  return selection.kind === 'none' ? null : selection.kind;
}

export const currentOffset = ({ offset, selection }: SubtitleChoice): number =>
  offsetForSelection(offset, subtitleOffsetKey(selection));

export const withOffset = (choice: SubtitleChoice, value: number): SubtitleChoice => ({
  ...choice,
  offset: { value, owner: subtitleOffsetKey(choice.selection) ?? choice.offset.owner },
});

export const withViewerSelection = (choice: SubtitleChoice, selection: SubtitleSelection): SubtitleChoice => ({
  ...choice,
  selection,
  origin: 'user',
  toRestore: null,
  refused: undefined,
});

/** The online subtitles found so far. */
export interface OnlineSearchResults {
  entries: readonly OnlineSubtitle[];
  /**
   * Entries for the automatic choice. While a subtitle is in use, results after `isSettled` only add missing languages,
   * and those after `isFinished` nothing.
   */
  choosable: readonly OnlineSubtitle[];
  /** Whether the wait for add-ons is over: all have responded, or the slower ones took too long. */
  isSettled: boolean;
  isFinished: boolean;
}

/** Finds a saved choice in another file or episode. */
interface SavedLookup {
  track(saved: string): PlayerSubtitleTrack | undefined;
  file(files: readonly OnlineSubtitle[], language: string): OnlineSubtitle | undefined;
  /** The language of a file that was saved, if this device knows it. */
  fileLanguage(id: string): string | undefined;
}

/** Older versions saved an online subtitle without "addon:". */
const fileIdOf = (saved: string) => saved.replace(/^addon:/, '');

/** Compares the language too, since some add-ons number their files anew for each search. */
function findFile(savedId: string, entries: readonly OnlineSubtitle[], { fileLanguage }: SavedLookup) {
  const language = fileLanguage(savedId);
  return entries.find(({ id, languageCode }) => id === savedId && languageCode === (language ?? languageCode));
}

export function findSaved(
  { toRestore: saved }: SubtitleChoice,
  lookup: SavedLookup,
  { entries, choosable }: Pick<OnlineSearchResults, 'entries' | 'choosable'>,
): SubtitleSelection | undefined {
  if (!saved) return undefined;
  if (!saved.startsWith('addon:')) {
    const track = lookup.track(saved);
    if (track) return { kind: 'embedded', track };
    if (/^\d+$/.test(saved)) return undefined;
  }
  // `saved` contains a file's id, or only a language, for example from another episode.
  const key = fileIdOf(saved);
  const entry = findFile(key, entries, lookup) ?? lookup.file(choosable, key);
  return entry && { kind: 'online', entry };
}

/** Restores the saved choice, even in place of an automatic one. */
export function withRestored(
  choice: SubtitleChoice,
  selection: SubtitleSelection,
  savedOffset: number,
): SubtitleChoice {
  const { toRestore, offset } = choice;
  // Uses the saved offset if the current one belongs to another subtitle.
  const own = toRestore && offset.owner === savedSubtitleOffsetKey(toRestore) ? offset.value : savedOffset;
  // A restored file that is replaced was refused, and stays the wanted one.
  const refused = choice.origin === 'restored' ? choice.refused : undefined;
  return withOffset({ ...choice, selection, origin: 'restored', toRestore: null, refused }, own);
}

/** If a saved file is unusable, another one in its language is restored, without the saved offset. */
export const withoutRestored = ({ languageCode }: OnlineSubtitle): SubtitleChoice => ({
  selection: { kind: 'none' },
  origin: 'none',
  toRestore: `addon:${languageCode}`,
  offset: { value: 0, owner: null },
});

/** A refused file stays selected until another one is found. That has to be in the same language if it was saved. */
export function withRefused(choice: SubtitleChoice, { languageCode }: OnlineSubtitle): SubtitleChoice {
  const refused = wantedChoice(choice);
  const toRestore = refused.origin === 'restored' ? `addon:${languageCode}` : refused.toRestore;
  return { ...refused, toRestore, refused };
}

/** The language in a saved choice such as "embedded:ger". */
export const savedLanguage = ({ toRestore }: SubtitleChoice): string => (toRestore ?? '').replace(/^\w+:/, '');

/** Whether a saved choice contains an online subtitle's id, not only a language. */
export const namesFile = (saved: string) => /^addon:.*:/.test(saved);

/** Whether the search could still find the saved online subtitle. If so, the automatic choice waits. */
function maySavedStillCome(saved: string, { entries, isSettled, isFinished }: OnlineSearchResults): boolean {
  if (!saved.startsWith('addon:') || isFinished) return false;
  const hasAnswered = entries.some(({ sourceAddonId }) => saved.startsWith(`addon:${sourceAddonId}:`));
  return !isSettled || (namesFile(saved) && !hasAnswered);
}

/** The language of a saved file that isn't offered. Add-ons may list other files for another release. */
export function missingFileLanguage(
  { toRestore }: SubtitleChoice,
  lookup: SavedLookup,
  online: OnlineSearchResults,
): string | undefined {
  if (!toRestore || !namesFile(toRestore) || online.entries.length === 0) return undefined;
  const id = fileIdOf(toRestore);
  const isOffered = findFile(id, online.entries, lookup) !== undefined;
  return isOffered || maySavedStillCome(toRestore, online) ? undefined : lookup.fileLanguage(id);
}

export const autoSubtitleMayChoose = ({ origin, toRestore }: SubtitleChoice, online: OnlineSearchResults): boolean =>
  (origin === 'none' || origin === 'auto') && !maySavedStillCome(toRestore ?? '', online);

export const isAutoPicked = ({ origin }: SubtitleChoice): boolean => origin === 'auto' || origin === 'off-by-default';

/** Automatic choices aren't saved, so that changed settings apply to the next playback. */
export function subtitleValueToSave(choice: SubtitleChoice): string | null {
  const { selection } = choice;
  if (isAutoPicked(choice)) return null;
  if (selection.kind !== 'embedded') return subtitleOffsetKey(selection);
  const { id, language, title } = selection.track;
  return `embedded:${language || title || id}`;
}

/** After a new search for the same stream, a subtitle that the user chose is restored once it is found again. */
export function withOnlineList(choice: SubtitleChoice, online: readonly OnlineSubtitle[]): SubtitleChoice {
  const { selection } = choice;
  if (selection.kind !== 'online' || online.includes(selection.entry)) return choice;
  const wanted = wantedChoice(choice);
  const toRestore = wanted.origin === 'auto' ? wanted.toRestore : subtitleOffsetKey(wanted.selection);
  return { ...wanted, selection: { kind: 'none' }, origin: 'none', toRestore };
}
