import { isLiveTvType } from '#/addons/titles/titleTypes';
import { withinBudget } from '#/core/clock';
import { animeIdOnImdb } from '#/library/episodes/animeRefs';
import type { OnlineSearchResults } from '../choice/subtitleChoice';
import { effectiveSecondarySubtitleLanguage } from '../choice/subtitleRanking';
import { canonicalSubtitleLanguage } from '../languages/languageLookup';
import { subtitleExtras } from '../search/subtitleRequest';
import { mediaServerSubtitles } from '../search/subtitleSearch';
import type { OnlineSubtitle, TrackInput } from '../trackTypes';
import { createKeyedTask, onAbort } from './keyedTask';
import type { TrackServices } from './trackServices';

interface OnlineList extends OnlineSearchResults {
  /** Results of the add-ons. Null until one has responded. */
  found: readonly OnlineSubtitle[] | null;
  hadHash: boolean | null;
}

const listOf = (own: readonly OnlineSubtitle[], isFinished: boolean): OnlineList => ({
  entries: own,
  choosable: own,
  isSettled: isFinished,
  isFinished,
  found: null,
  hadHash: null,
});

/** Maximum wait for the file's size and hash. */
const PROBE_BUDGET_MS = 3000;

/** After the first results, other add-ons get this long to find a better subtitle. */
const SLOWER_ADDONS_MS = 3000;

export const streamKeyOf = ({ stream }: TrackInput): string => [stream.url, stream.infoHash, stream.fileIdx].join('|');

export const titleKeyOf = ({ catalogId, imdbId, season, episode }: TrackInput): string =>
  [catalogId || imdbId, season, episode].join(':');

/** A partial subtitle doesn't count as one in its language. */
const languageOf = ({ languageCode, partialKind }: OnlineSubtitle) =>
  !partialKind && canonicalSubtitleLanguage(languageCode);

/** Searches online subtitles for the current stream. Another stream has another hash, so it needs a new search. */
export function createOnlineSearch({ clock, probe, search }: TrackServices, onChange: () => void) {
  const task = createKeyedTask();
  const unusable = new WeakSet<OnlineSubtitle>();
  let list = listOf([], false);
  /** The entries from which `choosable` was made. If `list.entries` differs, results have arrived since. */
  let considered = list.entries;

  function settle(): void {
    considered = list.entries;
    list = { ...list, choosable: considered.filter((entry) => !unusable.has(entry)), isSettled: true };
  }

  /**
   * A slow add-on may replace a subtitle in use by a better language, but not an online subtitle by another one in its
   * language.
   */
  function addMissingLanguages(): void {
    const known = new Set(list.choosable.map(languageOf));
    const added = list.entries.filter((entry) => !unusable.has(entry) && !known.has(languageOf(entry)));
    if (added.length > 0) list = { ...list, choosable: [...list.choosable, ...added] };
  }

  async function start(input: TrackInput, signal: AbortSignal) {
    const { stream, streamHints: hints, settings, season, episode } = input;
    const id = input.catalogId || input.imdbId;
    const own = mediaServerSubtitles(input.mediaServer, stream.headers ?? {});
    list = listOf(own, !id);
    if (!id) return;
    // Live channels aren't probed: they have no size or hash, and the host may only allow the player's connection.
    const info = isLiveTvType(input.type) ? null : probe(stream.url, stream.headers ?? {});
    const [knownSize, computedHash] = await Promise.all([
      info && withinBudget(info.size, PROBE_BUDGET_MS, clock),
      info && !hints?.videoHash ? withinBudget(info.hash(hints?.videoSize), PROBE_BUDGET_MS, clock) : null,
    ]);
    if (signal.aborted) return;
    const extras = subtitleExtras({ url: stream.url, hints, knownSize, computedHash });
    const secondary = effectiveSecondarySubtitleLanguage(
      settings.subtitleLanguage || 'en',
      settings.secondarySubtitleLanguage,
    );
    const languages = [settings.subtitleLanguage, secondary, 'eng'].filter(Boolean);
    const videoId = input.type === 'series' ? input.videoId : null;
    const hadHash = extras.videoHash !== undefined;
    const take = (found: readonly OnlineSubtitle[]) => {
      if (found.length === list.found?.length) return;
      list = { ...list, entries: [...own, ...found], found, hadHash };
      if (list.isSettled && !list.isFinished) addMissingLanguages();
    };
    let endWait: (() => void) | undefined;
    const onFound = (found: readonly OnlineSubtitle[]) => {
      if (signal.aborted) return;
      take(found);
      if (found.length > 0 && !endWait && !list.isSettled) {
        endWait = clock.after(SLOWER_ADDONS_MS, () => {
          settle();
          onChange();
        });
        onAbort(signal, endWait);
      }
      onChange();
    };
    const otherId = animeIdOnImdb({ ...input, videoId: videoId ?? id });
    const found = await search({ id, season, episode, videoId, otherId, languages, extras, signal, onFound });
    if (signal.aborted) return;
    endWait?.();
    take(found);
    if (!list.isSettled) settle();
    list = { ...list, isFinished: true };
    onChange();
  }

  return {
    entries: () => list.entries,
    /** While no subtitle is in use, `choosable` also gets all results that arrived after `isSettled`. */
    results(isInUse: boolean): OnlineSearchResults {
      if (list.isSettled && !isInUse && considered !== list.entries) settle();
      return list;
    },
    /** Excludes entries from the automatic choice. */
    drop(isDropped: (entry: OnlineSubtitle) => boolean): void {
      for (const entry of list.entries.filter(isDropped)) unusable.add(entry);
      list = { ...list, choosable: list.choosable.filter((entry) => !unusable.has(entry)) };
    },
    stop: task.stop,
    follow(input: TrackInput): void {
      const { videoId, mediaServer } = input;
      const inputs = [streamKeyOf(input), titleKeyOf(input), videoId, mediaServer?.entryId, mediaServer?.mediaSourceId];
      task.run(inputs, (signal) => start(input, signal));
    },
    /** Details of the search, for the timing report. */
    searchInfo(entry: OnlineSubtitle) {
      const rivals = list.found?.filter(({ languageCode }) => languageCode === entry.languageCode) ?? [];
      return { hash: list.hadHash, files: list.found?.length ?? null, rank: rivals.indexOf(entry) + 1 || null };
    },
  };
}
