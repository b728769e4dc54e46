import { offsetForSelection, type SubtitleOffsetState, savedSubtitleOffsetKey } from '../timing/subtitleOffset';
import type { OnlineSubtitle, PlayerSubtitleTrack, TrackInput } from '../trackTypes';

export type SubtitleSelection =
  { kind: 'none' } | { kind: 'off' } | { kind: 'embedded'; id: string } | { kind: 'online'; entry: OnlineSubtitle };

/** Which subtitle is in use, who said so, and its offset: one record, so that no half of a change is ever seen. */
export interface SubtitleChoice {
  selection: SubtitleSelection;
  origin: 'none' | 'auto' | 'user' | 'restored' | 'off-by-default';
  /** The choice of the last time, until it is found or the viewer makes another. */
  toRestore: string | null;
  offset: SubtitleOffsetState;
}

/** `embeddedOffset` is remembered for this video's own tracks, and applies when no choice was saved. */
export function subtitleStartState(input: TrackInput, embeddedOffset: number): SubtitleChoice {
  const { initialSubtitleId, initialSubtitleOffset, settings, sourceSwitchSave } = input;
  const offset = initialSubtitleId
    ? { value: initialSubtitleOffset || 0, owner: savedSubtitleOffsetKey(initialSubtitleId) }
    : { value: embeddedOffset, owner: 'embedded' };
  const off = { selection: { kind: 'off' }, toRestore: null, offset } as const;
  if (settings.subtitlesOffByDefault && !(sourceSwitchSave && initialSubtitleId))
    return { ...off, origin: 'off-by-default' };
  if (initialSubtitleId === 'off') return { ...off, origin: 'restored' };
  return { selection: { kind: 'none' }, origin: 'none', toRestore: initialSubtitleId || null, offset };
}

function subtitleOffsetKey(selection: SubtitleSelection): string | null {
  if (selection.kind === 'online') return `addon:${selection.entry.id}`;
  return selection.kind === 'none' ? null : selection.kind;
}

export const offsetInForce = ({ offset, selection }: SubtitleChoice): number =>
  offsetForSelection(offset, subtitleOffsetKey(selection));

export const withOffset = (choice: SubtitleChoice, value: number): SubtitleChoice => ({
  ...choice,
  offset: { value, owner: subtitleOffsetKey(choice.selection) ?? choice.offset.owner },
});

export const chosenByViewer = (choice: SubtitleChoice, selection: SubtitleSelection): SubtitleChoice => ({
  ...choice,
  selection,
  origin: 'user',
  toRestore: null,
});

/** The subtitles from outside the file, as far as the add-ons have answered. */
export interface OnlineOffer {
  entries: readonly OnlineSubtitle[];
  /** Those that the app may choose from by itself: one that is being read must not give way to what comes later. */
  choosable: readonly OnlineSubtitle[];
  /** All have answered, or those that are slower than the first had their time. */
  isSettled: boolean;
  isFinished: boolean;
}

/** How a saved choice is found again in another file or episode. */
interface SavedLookup {
  track(saved: string): PlayerSubtitleTrack | undefined;
  file(files: readonly OnlineSubtitle[], language: string): OnlineSubtitle | undefined;
  /** The offset that was saved with it. */
  offset(): number;
}

function findSaved(
  saved: string,
  lookup: SavedLookup,
  { entries, choosable }: Pick<OnlineOffer, 'entries' | 'choosable'>,
): SubtitleSelection | undefined {
  if (!saved.startsWith('addon:')) {
    const track = lookup.track(saved);
    if (track) return { kind: 'embedded', id: track.id };
    if (/^\d+$/.test(saved)) return undefined;
  }
  // Of another episode's file only the language is handed on. Older versions stored it bare.
  const key = saved.replace(/^addon:/, '');
  const entry = entries.find(({ id }) => id === saved || id === key) ?? lookup.file(choosable, key);
  return entry && { kind: 'online', entry };
}

/** Takes up the choice of the last time once it is on offer, also in the place of an automatic one. */
export function withRestored(choice: SubtitleChoice, lookup: SavedLookup, offer: OnlineOffer): SubtitleChoice {
  const { toRestore, offset } = choice;
  const selection = toRestore && findSaved(toRestore, lookup, offer);
  if (!selection) return choice;
  // The one that showed in its place may have brought an offset of its own.
  const own = offset.owner === savedSubtitleOffsetKey(toRestore) ? offset.value : lookup.offset();
  return withOffset({ ...choice, selection, origin: 'restored', toRestore: null }, own);
}

/** A saved file that is gone gives way to another one of its language, which is not timed like it. */
export const withoutRestored = ({ languageCode }: OnlineSubtitle): SubtitleChoice => ({
  selection: { kind: 'none' },
  origin: 'none',
  toRestore: `addon:${languageCode}`,
  offset: { value: 0, owner: null },
});

/** A saved online subtitle is waited for, so that no other one flashes up before it. Its add-on may be the slowest. */
function maySavedStillCome(saved: string, { entries, isSettled, isFinished }: OnlineOffer): boolean {
  if (!saved.startsWith('addon:') || isFinished) return false;
  const namesFile = saved.indexOf(':') < saved.lastIndexOf(':');
  const hasAnswered = entries.some(({ sourceAddonId }) => saved.startsWith(`addon:${sourceAddonId}:`));
  return !isSettled || (namesFile && !hasAnswered);
}

export const autoSubtitleMayChoose = ({ origin, toRestore }: SubtitleChoice, offer: OnlineOffer): boolean =>
  (origin === 'none' || origin === 'auto') && !maySavedStillCome(toRestore ?? '', offer);

export const isAutoPicked = ({ origin }: SubtitleChoice): boolean => origin === 'auto' || origin === 'off-by-default';

/** What the app chose is not remembered: next time it chooses anew, by the settings of then. */
export function subtitleValueToSave(choice: SubtitleChoice, tracks: readonly PlayerSubtitleTrack[]): string | null {
  const { selection } = choice;
  if (isAutoPicked(choice)) return null;
  if (selection.kind !== 'embedded') return subtitleOffsetKey(selection);
  const track = tracks.find(({ id }) => id === selection.id);
  return `embedded:${track?.language || track?.title || selection.id}`;
}

/** When the list is searched anew for the same stream, the subtitle in use is taken up again once it is back in it. */
export function withOnlineList(choice: SubtitleChoice, online: readonly OnlineSubtitle[]): SubtitleChoice {
  const { selection, origin } = choice;
  if (selection.kind !== 'online' || online.includes(selection.entry)) return choice;
  const toRestore = origin === 'auto' ? choice.toRestore : subtitleOffsetKey(selection);
  return { ...choice, selection: { kind: 'none' }, origin: 'none', toRestore };
}
