import { partyEpisodeIdentity, partyRoomKey } from '#/library/episodes/partyEpisodes';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { PlayerIdentity } from '../usePlayerIdentity';

export type PartyTitle = NonNullable<ReturnType<typeof partyTitleOf>>;

/** What this player shows, as a party's members name it, and the key by which it is told from what the room watches. */
export function partyTitleOf(
  { contentId, trackingId, season, episode }: PlayerIdentity,
  { type, episodeId }: PlayerRouteParams,
) {
  if (!contentId) return null;
  const videoId = type === 'series' ? episodeId : contentId;
  const title = partyEpisodeIdentity({ catalogId: contentId, trackingImdbId: trackingId, season, episode, videoId });
  return { title, roomKey: partyRoomKey(title) };
}
