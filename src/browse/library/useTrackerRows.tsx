/*
 * Turns one tracker's lists into rows and its started playbacks into continue-watching entries.
 * Both pass the allowed-titles hooks first and share the caller's order sources, so they follow
 * the same order keys. The ids of the started titles also go into the row projection.
 */
import { getPosterUrl } from '#/cards/artwork/imageAddresses';
import type { ContinueEntry } from '#/cards/continueWatching/continueCardData';
import { omitNullish } from '#/core/values/records';
import { isoTime } from '#/core/values/times';
import { dedupeContinueWatching } from '#/library/continue/continueWatchingList';
import { libraryCardTitle } from '#/library/episodes/seriesEpisodeCache';
import { historyItemKey } from '#/library/history/historyItem';
import { isStartedPercent } from '#/library/history/historyProgressRules';
import { type OrderSources, orderKeyFor, sortByLibraryOrder } from '#/library/titles/libraryOrder';
import { type TitleMetas, useTitleMeta } from '#/library/titles/titleMetaCache';
import { useTrackers } from '#/library/trackers/TrackerProviders';
import { projectTrackerRows } from '#/library/trackers/trackerItems';
import { TRACKERS, type TrackerId } from '#/library/trackers/trackerRegistry';
import type { TrackerPlayback } from '#/library/trackers/trackerServices';
import { useAllowedTitles, useCheckedTitles } from '../useAllowedTitles';

/**
 * One link must be both connected and enabled. Null links don't count, and a call without links
 * gives false.
 */
export const hasLiveTrackerConnection = (...links: ({ connected: boolean; enabled: boolean } | null)[]): boolean =>
  links.some((link) => link?.connected && link.enabled);

/**
 * The tracker reports progress as a percentage, so both time fields stay 0.
 */
function continueEntryOf(playback: TrackerPlayback, metas: TitleMetas, now: string): ContinueEntry {
  const { type, season, episode, episodeTitle, progress, pausedAt } = playback;
  const imdbId = playback.imdbId ?? '';
  // A missing or zero runtime falls back to the looked-up one: 45 minutes give 2700 seconds. If
  // neither is known, 0 becomes undefined and `omitNullish` drops the field.
  const runtimeSeconds = playback.runtimeSeconds || (metas[imdbId]?.runtimeMinutes ?? 0) * 60 || undefined;
  return {
    imdbId,
    type,
    progress,
    duration: 0,
    currentTime: 0,
    ...omitNullish({ season, episode, episodeTitle, runtimeSeconds, poster: getPosterUrl({ imdbId }) }),
    title: libraryCardTitle(imdbId, playback.title),
    watchedAt: pausedAt ?? now,
  };
}

/** A tracker's lists as rows, and its titles in progress. */
export function useTrackerRows(trackerId: TrackerId, orderSources: OrderSources) {
  const { items, playbacks } = useTrackers()[trackerId];
  const { allowed, isChecking } = useCheckedTitles(items);
  const started = useAllowedTitles((playbacks ?? []).filter(({ progress }) => isStartedPercent(progress)));
  // Only titles with an id and without a runtime of their own are looked up.
  const metas = useTitleMeta(
    started.flatMap(({ imdbId, type, runtimeSeconds }) => (imdbId && !runtimeSeconds ? [{ imdbId, type }] : [])),
  );
  // Taken once per render, so that all entries without a pause time get an identical value.
  const now = isoTime(Date.now());
  // Decides the order of entries without a `pausedAt`. They all get the time `now`, so `dedupeContinueWatching`,
  // which sorts by time, leaves them in this order.
  const entries = sortByLibraryOrder(
    started.map((playback) => continueEntryOf(playback, metas, now)),
    ({ imdbId, watchedAt }) => orderKeyFor(orderSources, { imdbId, lastWatchedAt: watchedAt }),
    ({ title }) => title,
    historyItemKey,
  );
  // Playbacks without an id map to an empty array, which `flatMap` removes.
  const startedIds = new Set(started.flatMap(({ imdbId }) => imdbId ?? []));
  return {
    isChecking,
    rows: projectTrackerRows(allowed, TRACKERS[trackerId].statusRows, startedIds, undefined, (item) =>
      orderKeyFor(orderSources, item),
    ),
    inProgress: dedupeContinueWatching(entries),
  };
}
