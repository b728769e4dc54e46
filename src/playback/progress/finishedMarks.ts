import type { AddonVideo } from '#/addons/addonTypes';
import { isoTime } from '#/core/values/times';
import { episodeAfter, findCurrentEpisodeIndex, nextEpisodeKeyForHistory } from '#/library/episodes/episodeHelpers';
import { MIN_HISTORY_DURATION_SECONDS } from '#/library/history/historyProgressRules';
import { shouldAutoMarkSeriesWatched } from '#/library/items/libraryRemoval';
import type { EngineContext } from '../engine/engineContext';
import { positionRow, sourceFields, type TrackedVideo, trackedVideo } from './historyRow';
import type { PositionGuard } from './positionGuard';

const LOOK_UP_AGAIN_MS = 5000;
/** Keeps the title off the watchlist on Simkl, which is for titles that the user still wants to watch. */
const UNMIRRORED = { mirror: false };

/** Without specials, in playing order. */
const regularEpisodes = (videos: readonly AddonVideo[]) =>
  videos
    .filter(({ season = 0, episode = 0 }) => season > 0 && episode > 0)
    .sort((a, b) => a.season! - b.season! || a.episode! - b.episode!);

/** Marks a finished film or episode as watched, once. */
export function createFinishedMarks(engine: EngineContext, write: PositionGuard['write']) {
  const { library, clock, getSeries, activeProfileId } = engine.services;
  /** Earliest time of the next try: 0 before the first, infinite during a try and after success. */
  let dueFrom = 0;

  function finishedRow(video: TrackedVideo) {
    const { input, state } = engine;
    return {
      ...positionRow(video, input, { position: state.duration, duration: state.duration, now: clock.now() }),
      ...sourceFields(input, state, engine.tracks.savedChoices()),
    };
  }

  function markMovie(video: TrackedVideo): void {
    const { imdbId } = video;
    const { title = '', backdrop } = engine.input;
    // This can't delete the new row written below: the library sends that row only once the deletion request has ended.
    library.removeFromHistory(imdbId);
    const row = finishedRow(video);
    write(row, false, 'exit');
    if (!library.isInLibrary(imdbId)) {
      const item = { imdbId, title: title.trim(), poster: row.poster ?? undefined, backdrop, watched: true };
      library.addToLibrary({ ...item, type: 'movie', addedAt: isoTime(clock.now()) }, UNMIRRORED);
    }
    // Also needed after `addToLibrary`, which keeps the old `watched` of a title that already has a library row.
    library.markItemWatched(imdbId);
  }

  /**
   * Resolves to false if marking must be retried. Builds the row before the request, since another episode may be
   * playing when the response arrives.
   */
  async function markEpisode(video: TrackedVideo): Promise<boolean> {
    const { imdbId } = video;
    const { catalogId, videoId, title, backdrop } = engine.input;
    const profileId = activeProfileId();
    const row = finishedRow(video);
    const series = await getSeries(catalogId ?? imdbId);
    if (activeProfileId() !== profileId) return true;
    const videos = regularEpisodes(series?.videos ?? []);
    const index = findCurrentEpisodeIndex(videos, { ...video, videoId }, catalogId);
    if (!series || index < 0) return false;
    const next = nextEpisodeKeyForHistory(videos, index, { catalogId: catalogId ?? imdbId, titleImdbId: imdbId });
    const isSeriesFinale = next === null;
    const now = isoTime(clock.now());
    const after = isSeriesFinale ? { nextEp: null, nextSeas: null } : { nextEp: next?.episode, nextSeas: next?.season };
    write({ ...row, ...after, watchedAt: now, isSeriesFinale }, false, 'exit');
    if (!library.isInLibrary(imdbId)) {
      const item = { imdbId, title: title ?? series.name ?? '', poster: row.poster ?? undefined, backdrop };
      library.addToLibrary({ ...item, type: 'series', addedAt: now }, UNMIRRORED);
    }
    // `isSeriesFinale` is also set if the next episode is listed, but not out yet.
    const isLastListed = isSeriesFinale && !episodeAfter(videos, index);
    if (shouldAutoMarkSeriesWatched(isLastListed, series.status)) library.markItemWatched(imdbId);
    return true;
  }

  return {
    isMade: () => dueFrom > 0,
    make(): void {
      const { input, state } = engine;
      if (state.duration < MIN_HISTORY_DURATION_SECONDS || clock.now() < dueFrom) return;
      const video = trackedVideo(input);
      if (!video || video.type !== input.type) return;
      const isRetry = dueFrom > 0;
      dueFrom = Number.POSITIVE_INFINITY;
      if (video.type === 'movie') markMovie(video);
      else {
        // At once, since the look-up may fail, and a seek from now on delays other saves by a minute.
        if (!isRetry) write(finishedRow(video), true, 'exit');
        void markEpisode(video)
          .catch(() => false)
          .then((isDone) => {
            if (!isDone) dueFrom = clock.now() + LOOK_UP_AGAIN_MS;
          });
      }
    },
    forget(): void {
      dueFrom = 0;
    },
  };
}
