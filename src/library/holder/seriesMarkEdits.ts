import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { isoTime, timeOf } from '#/core/values/times';
import type { MarkEpisodesRequest } from '../episodes/markedHistoryRows';
import type { HistoryItem } from '../history/historyItem';
import { isEpisodeWatched } from '../history/watchedIndexRules';
import type { createHistoryEdits } from './historyEdits';
import type { LibraryLists } from './libraryLists';

/** What a mark on a whole series changed. */
interface SeriesMark {
  /** Epoch milliseconds: what was played later is no longer the mark's. */
  at: number;
  /** The episodes that were not seen before, with their places. */
  episodes: readonly { season: number; episode: number; row?: HistoryItem | undefined }[];
}

/** More than anybody takes back. */
const MOST_SERIES = 20;

/**
 * Marks a series as a whole. Taken back on the same device, the mark leaves what was really seen and brings back the places
 * to go on: it is easily pressed by mistake.
 */
export function createSeriesMarkEdits(
  { lists, storage, clock }: { lists: LibraryLists; storage: KeyValueStorage; clock: Clock },
  { markEpisodes, updateProgress }: Pick<ReturnType<typeof createHistoryEdits>, 'markEpisodes' | 'updateProgress'>,
) {
  const keyOf = (profileId: string | null) => `series_marks_${profileId}`;
  const read = (profileId: string | null) =>
    asRecord(storage.getJSON(keyOf(profileId))) as Readonly<Record<string, SeriesMark>>;

  function keep(profileId: string | null, imdbId: string, mark: SeriesMark | undefined): void {
    const { [imdbId]: _, ...others } = read(profileId);
    const kept = Object.entries(others).slice(1 - MOST_SERIES);
    storage.setJSON(keyOf(profileId), { ...Object.fromEntries(kept), ...(mark && { [imdbId]: mark }) });
  }

  return {
    /** Fails like `markEpisodes`. */
    async markSeries(request: MarkEpisodesRequest): Promise<void> {
      const { imdbId, watched } = request;
      const profileId = lists.loadedId();
      const { history, watchedIndex } = lists.of(profileId);
      const rows = new Map(
        history.filter((row) => row.imdbId === imdbId).map((row) => [`${row.season}:${row.episode}`, row]),
      );
      const known = read(profileId)[imdbId];
      if (watched) {
        const index = new Set(watchedIndex);
        const changed = request.episodes
          .map(({ season, episode }) => ({ season, episode, row: rows.get(`${season}:${episode}`) }))
          .filter(({ season, episode, row }) => !isEpisodeWatched(row, index, imdbId, season, episode));
        const marking = markEpisodes(request);
        const marked = lists.of(profileId).history.filter((row) => row.imdbId === imdbId);
        const at = Math.max(clock.now(), ...marked.map(({ watchedAt }) => timeOf(watchedAt) ?? 0));
        keep(profileId, imdbId, { at, episodes: changed });
        await marking.catch((error) => {
          keep(profileId, imdbId, known);
          throw error;
        });
        return;
      }
      const isOfMark = ({ season, episode }: { season: number; episode: number }) =>
        !known ||
        (known.episodes.some((other) => other.season === season && other.episode === episode) &&
          (timeOf(rows.get(`${season}:${episode}`)?.watchedAt) ?? 0) <= known.at);
      await markEpisodes({ ...request, episodes: request.episodes.filter(isOfMark) });
      keep(profileId, imdbId, undefined);
      if (lists.loadedId() !== profileId) return;
      for (const { row } of known?.episodes.filter(isOfMark) ?? []) {
        if (row) updateProgress({ ...row, watchedAt: isoTime(clock.now()) });
      }
    },
  };
}
