import { isFullImdbId } from '../titles/fullImdbId';
import { isAnimeCatalogId } from './animeRefs';

/** Identifies an episode or film on all devices of a watch party. */
interface PartyEpisode {
  imdbId: string;
  season?: number;
  episode?: number;
  /** The add-ons' id of the video. Omitted if it only joins the fields above, as in "tt1234567:1:2". */
  videoId?: string;
}

type Numbers = { season?: number | null; episode?: number | null };

const idWithNumbers = (imdbId: string, { season, episode }: Numbers) =>
  season == null || episode == null ? imdbId : `${imdbId}:${season}:${episode}`;

export function partyEpisodeIdentity({
  trackingImdbId,
  catalogId,
  season,
  episode,
  videoId,
}: Numbers & {
  trackingImdbId?: string | null;
  catalogId: string;
  videoId?: string | null;
}): PartyEpisode {
  const imdbId = trackingImdbId || catalogId;
  const isOther = videoId && videoId !== idWithNumbers(imdbId, { season, episode });
  return { imdbId, season: season ?? undefined, episode: episode ?? undefined, ...(isOther && { videoId }) };
}

export const partyRoomKey = ({ imdbId, season, episode }: Numbers & { imdbId: string }): string =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

interface PartyItem extends Numbers {
  imdbId: string;
  type?: string | null;
  videoId?: string | null;
}

const isEpisode = ({ type, season, episode }: PartyItem) => type === 'series' && season != null && episode != null;

export function partyStreamId(item: PartyItem): string {
  return item.videoId?.trim() || (isEpisode(item) ? idWithNumbers(item.imdbId, item) : item.imdbId);
}

interface PartyStreamsParams {
  id: string;
  type: 'movie' | 'series';
  episodeId?: string;
  season?: number;
  episode?: number;
  trackingImdbId?: string;
  untracked?: boolean;
}

export function partyStreamsParams(item: PartyItem): PartyStreamsParams {
  const { imdbId, type, season, episode } = item;
  const tracking = isFullImdbId(imdbId) && { trackingImdbId: imdbId };
  if (!isEpisode(item) || season == null || episode == null) {
    return { id: partyStreamId(item), type: type === 'series' ? 'series' : 'movie', ...tracking };
  }
  const isUntracked = !tracking && isAnimeCatalogId(imdbId);
  const numbers = isUntracked ? { untracked: true } : { season, episode, ...tracking };
  return { id: imdbId, type: 'series', episodeId: partyStreamId(item), ...numbers };
}
