import type { AddonVideo } from '#/addons/addonTypes';
import { hasAired } from '#/library/episodes/episodeHelpers';
import { type EpisodeContext, episodeKeyFor } from '#/library/episodes/episodeIdMapping';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { isEpisodeWatched, type WatchedKey } from '#/library/history/watchedIndexRules';

export interface PickerRow {
  video: AddonVideo;
  /** Percent. */
  progress: number;
  watched: boolean;
  current: boolean;
  /** Whether its still image may be a spoiler. */
  spoiler: boolean;
  unaired: boolean;
}

interface PickerInput {
  context: EpisodeContext;
  history: readonly HistoryItem[];
  watchedIndex: ReadonlySet<WatchedKey>;
  isCurrent(video: AddonVideo): boolean;
}

/** Adds the profile's progress to the episodes of a season. */
export function pickerRows(videos: readonly AddonVideo[], input: PickerInput): PickerRow[] {
  const history = new Map(input.history.map((row) => [historyItemKey(row), row]));
  const rows = videos.map((video) => {
    const key = episodeKeyFor(video, input.context);
    const row = key && history.get(historyItemKey(key));
    const watched = key ? isEpisodeWatched(row, input.watchedIndex, key.imdbId, key.season, key.episode) : false;
    const progress = row ? (row.progress ?? 0) : watched ? 100 : 0;
    const current = input.isCurrent(video);
    // An episode without a key is never a spoiler: it can't be marked as watched, so its image would stay hidden.
    return { video, progress, watched, current, unaired: !hasAired(video), spoiler: key !== undefined && !current };
  });
  const lastStarted = rows.findLastIndex(({ progress }) => progress > 0);
  return rows.map((row, index) => ({ ...row, spoiler: row.spoiler && index > lastStarted }));
}
