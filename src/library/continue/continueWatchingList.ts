import { numberOf } from '#/core/values/numbers';
import { isoTime, newestFirst, timeOf } from '#/core/values/times';
import type { EpisodeAvailabilitySummary } from '../episodes/episodeAvailability';
import type { HistoryItem } from '../history/historyItem';
import {
  continueWatchingCardRow,
  isEpisodeDone,
  isFartherEpisode,
  isStartedHistoryItem,
  isVisibleContinueWatchingItem,
} from '../history/historyProgressRules';

export interface ContinueWatchingItem extends HistoryItem {
  /** The row is the last episode that was watched, and what follows it is ready to begin. */
  isNextUp?: boolean;
  nextSeason?: number;
  nextEpisode?: number;
  /** ISO: where the entry stands in the list. Films stand by `watchedAt`. */
  sortAt?: string;
}

/** A series where its viewer is farthest. */
interface Frontier {
  row: HistoryItem;
  /** The last time that any of its episodes was watched. */
  activeAt: number;
}

const sortText = ({ sortAt, watchedAt }: ContinueWatchingItem) => sortAt ?? watchedAt;

export const continueWatchingSortTime = (item: ContinueWatchingItem): number => timeOf(sortText(item)) ?? 0;

/** From rows that are ordered newest first, so that a title's first row tells when it was last watched. */
function seriesFrontiers(rows: readonly HistoryItem[]): Frontier[] {
  const frontiers = new Map<string, Frontier>();
  for (const row of rows) {
    if (row.type !== 'series') continue;
    const held = frontiers.get(row.imdbId);
    if (!held) frontiers.set(row.imdbId, { row, activeAt: timeOf(row.watchedAt) ?? 0 });
    else if (isFartherEpisode(row, held.row)) held.row = row;
  }
  return [...frontiers.values()];
}

function nextUp({ row, activeAt }: Frontier, summary: EpisodeAvailabilitySummary | undefined): ContinueWatchingItem[] {
  const next = summary?.nextEpisode;
  if (!next || row.season == null || row.episode == null || !isEpisodeDone(row)) return [];
  const sortAt = isoTime(Math.max(next.releaseDate.getTime(), activeAt));
  return [{ ...row, isNextUp: true, nextSeason: next.season, nextEpisode: next.episode, sortAt }];
}

/**
 * What a profile is in the middle of, newest first: films, and of each series one entry. That is the farthest episode,
 * or once it is watched the next one that is out. An earlier episode that someone looks at again does not count, and a
 * new episode brings its series to the front.
 */
export function buildContinueWatchingList(
  history: readonly HistoryItem[],
  /** By IMDb id. */
  summaries: Readonly<Record<string, EpisodeAvailabilitySummary>>,
): ContinueWatchingItem[] {
  const started = newestFirst(history.filter(isStartedHistoryItem), ({ watchedAt }) => watchedAt);
  const frontiers = seriesFrontiers(started);
  const visible: ContinueWatchingItem[] = [
    ...started
      .filter((row) => row.type !== 'series' && isVisibleContinueWatchingItem(row))
      .map((row) => continueWatchingCardRow(row)),
    ...frontiers
      .filter(({ row }) => isVisibleContinueWatchingItem(row))
      .map(({ row, activeAt }) => ({ ...row, sortAt: isoTime(activeAt) })),
  ];
  const shown = new Set(visible.map(({ imdbId }) => imdbId));
  const ready = frontiers
    .filter(({ row }) => !shown.has(row.imdbId))
    .flatMap((frontier) => nextUp(frontier, summaries[frontier.row.imdbId]));
  return newestFirst([...visible, ...ready], sortText);
}

/** Enough is known of the torrent to find it again. */
const hasDurableSourceHint = ({ torrentInfoHash, torrentTitle }: HistoryItem): boolean =>
  !!torrentInfoHash || !!torrentTitle;

interface ContinueLaunch {
  /** Straight to the remembered stream, or to the sources, with or without hints about the one that was played. */
  kind: 'player' | 'streams-hinted' | 'streams';
  /** The player can look for the same source should its address have died. */
  recoverWithSourceHints?: boolean;
  /** The sources are opened in order to go on playing. */
  forceAutoPlay?: boolean;
  /** The best source starts by itself, whatever the profile's settings say. */
  autoPlayBest?: boolean;
}

export function continueWatchingLaunch(item: ContinueWatchingItem): ContinueLaunch {
  const hasStream = !!item.streamUrl;
  const hasHint = hasDurableSourceHint(item);
  if (hasStream && !item.isNextUp) return { kind: 'player', recoverWithSourceHints: hasHint };
  if (hasHint && !item.isNextUp) return { kind: 'streams-hinted', forceAutoPlay: true };
  const hasPosition = (numberOf(item.currentTime) ?? 0) > 0 || (numberOf(item.progress) ?? 0) > 0;
  const goesOn = !item.isNextUp && hasPosition;
  // The next episode is another file: what is known of the last one only says which release to prefer.
  return { kind: 'streams', forceAutoPlay: goesOn || hasStream || hasHint, autoPlayBest: goesOn || hasHint };
}
