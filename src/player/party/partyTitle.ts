import { partyEpisodeIdentity, partyRoomKey } from '#/library/episodes/partyEpisodes';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { PlayerIdentity } from '../usePlayerIdentity';

export type PartyTitle = NonNullable<ReturnType<typeof partyTitleOf>>;

/** The player's title in the party's format, and the key to compare it with the room's title. */
export function partyTitleOf(
  { contentId, trackingId, season, episode }: PlayerIdentity,
  { type, episodeId }: PlayerRouteParams,
) {
  if (!contentId) return null;
  const videoId = type === 'series' ? episodeId : contentId;
  const title = partyEpisodeIdentity({ catalogId: contentId, trackingImdbId: trackingId, season, episode, videoId });
  return { title, roomKey: partyRoomKey(title) };
}
