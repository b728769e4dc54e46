import { apiClient } from '#/core/requests/apiClient';
import { t } from '#/i18n/messages';
import { failureStatus } from '../failureStatus';
import { TRACKERS, type TrackerId } from './trackerRegistry';

/** Watched and planned titles that exist only in the app and can be sent to a tracker. Counts may be missing. */
export interface TrackerCatchUpOffer {
  available: boolean;
  episodes?: number;
  movies?: number;
  /** Number of titles. */
  watchlist?: number;
  /** Anime shows that can't be sent yet, as their episode numbers are unconfirmed. */
  heldShows?: number;
}

const pathOf = (id: TrackerId) => `${TRACKERS[id].routePrefix}/catch-up`;

/** Null if there is nothing to send. */
export async function getTrackerCatchUp(id: TrackerId): Promise<TrackerCatchUpOffer | null> {
  try {
    return (await apiClient.get<TrackerCatchUpOffer>(pathOf(id))).data.data ?? null;
  } catch (error) {
    if (failureStatus(error) === 404) return null;
    throw error;
  }
}

export const sendTrackerCatchUp = async (id: TrackerId): Promise<unknown> =>
  (await apiClient.post(pathOf(id))).data.data;

const countOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;

function countsOf({ episodes, movies, watchlist, heldShows }: TrackerCatchUpOffer) {
  const [e, m, w, held] = [episodes, movies, watchlist, heldShows].map(countOf) as [number, number, number, number];
  return { episodes: e, movies: m, watchlist: w, held, all: e + m + w };
}

export const catchUpVisible = (offer: TrackerCatchUpOffer | null | undefined): offer is TrackerCatchUpOffer =>
  offer?.available === true && countsOf(offer).all > 0;

export function catchUpDescription(name: string, offer: TrackerCatchUpOffer): string {
  const { episodes, movies, watchlist, held, all } = countsOf(offer);
  const given = (count: number) => ({ n: String(count), nCount: count });
  const parts = [
    episodes > 0 && t('{n} watched {nCount, plural, one {episode} other {episodes}}', given(episodes)),
    movies > 0 && t('{n} {nCount, plural, one {movie} other {movies}}', given(movies)),
    watchlist > 0 && t('{n} {nCount, plural, one {title} other {titles}} on your watchlist', given(watchlist)),
  ].filter((part) => part !== false);
  const last = parts.pop() ?? '';
  const listed = parts.length > 0 ? t('{list} and {last}', { list: parts.join(', '), last }) : last;
  const question = t(
    '{listed} {count, plural, one {is only in Kinzo. Send it} other {are only in Kinzo. Send them}} to {name}.',
    { listed, count: all, name },
  );
  if (held === 0) return question;
  const note = t(
    '{nCount, plural, one {{n} anime show is skipped until its} other {{n} anime shows are skipped until their}} episode numbers are confirmed.',
    given(held),
  );
  return `${question} ${note}`;
}

/** The storage key that is set once a profile has answered the offer. */
export const catchUpDismissKey = (profileId: string, id: TrackerId): string =>
  `${id}.catchUpOfferDismissed.${profileId}`;
