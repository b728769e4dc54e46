import { apiClient } from '#/core/requests/apiClient';
import { failureStatus } from '../failureStatus';
import { TRACKERS, type TrackerId } from './trackerRegistry';

/** What exists only in the app and could be sent to a tracker. Counts may be missing. */
export interface TrackerCatchUpOffer {
  available: boolean;
  episodes?: number;
  movies?: number;
  /** Titles. */
  watchlist?: number;
  /** Anime that can't be sent yet: nobody knows for sure which episodes were seen. */
  heldShows?: number;
}

const addressOf = (id: TrackerId) => `${TRACKERS[id].routePrefix}/catch-up`;

/** Null when the backend has nothing to offer. */
export async function getTrackerCatchUp(id: TrackerId): Promise<TrackerCatchUpOffer | null> {
  try {
    return (await apiClient.get<TrackerCatchUpOffer>(addressOf(id))).data.data ?? null;
  } catch (error) {
    if (failureStatus(error) === 404) return null;
    throw error;
  }
}

export const sendTrackerCatchUp = async (id: TrackerId): Promise<unknown> =>
  (await apiClient.post(addressOf(id))).data.data;

const countOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;

function countsOf({ episodes, movies, watchlist, heldShows }: TrackerCatchUpOffer) {
  const [e, m, w, held] = [episodes, movies, watchlist, heldShows].map(countOf) as [number, number, number, number];
  return { episodes: e, movies: m, watchlist: w, held, all: e + m + w };
}

export const catchUpVisible = (offer: TrackerCatchUpOffer | null | undefined): offer is TrackerCatchUpOffer =>
  offer?.available === true && countsOf(offer).all > 0;

/** English everywhere, like all texts about catching up. */
export function catchUpDescription(name: string, offer: TrackerCatchUpOffer): string {
  const { episodes, movies, watchlist, held, all } = countsOf(offer);
  const parts = [
    episodes > 0 && `${episodes} watched ${episodes === 1 ? 'episode' : 'episodes'}`,
    movies > 0 && `${movies} ${movies === 1 ? 'movie' : 'movies'}`,
    watchlist > 0 && `${watchlist} ${watchlist === 1 ? 'title' : 'titles'} on your watchlist`,
  ].filter(Boolean);
  const last = parts.pop();
  const listed = parts.length > 0 ? `${parts.join(', ')} and ${last}` : last;
  const [verb, them] = all === 1 ? ['is', 'it'] : ['are', 'them'];
  const skipped = held === 1 ? '1 anime show is skipped until its' : `${held} anime shows are skipped until their`;
  const note = held > 0 ? ` ${skipped} episode numbers are confirmed.` : '';
  return `${listed} ${verb} only in Kinzo. Send ${them} to ${name}.${note}`;
}

export const catchUpTitle = (name: string): string => `Bring ${name} up to date`;
export const catchUpActionLabel = (name: string): string => `Send to ${name}`;
export const catchUpSentText = (name: string): string => `Sent. ${name} will show them within a few minutes.`;
export const CATCH_UP_SENDING_LABEL = 'Sending...';
export const CATCH_UP_NOT_NOW_LABEL = 'Not now';

/** Under it the device remembers that a profile has answered the question. */
export const catchUpDismissKey = (profileId: string, id: TrackerId): string =>
  `${id}.catchUpOfferDismissed.${profileId}`;
