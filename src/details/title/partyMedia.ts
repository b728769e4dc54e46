import { filmIdOf } from '#/addons/protocol/addonProtocolHelpers';
import type { CatalogService } from '#/addons/titles/catalogService';
import { omitNullish } from '#/core/values/records';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { episodeTrackingFor } from '#/library/episodes/episodeIdMapping';
import { partyEpisodeIdentity } from '#/library/episodes/partyEpisodes';
import { historyTitleFor } from '#/library/titles/animeTitles';
import type { PartyMedia } from '#/party/partyProtocol';
import { NO_SEASON } from '../episodes/episodeLabels';
import { type ShownTitle, startEpisode } from './titleLaunch';

/**
 * Returns the film or episode for a watch party that is started from this page, or null if nothing in the season has
 * been released.
 */
export async function partyMediaFor(
  title: ShownTitle,
  getMetadata: CatalogService['getMetadata'],
): Promise<PartyMedia | null> {
  const { id: catalogId, meta, trackingId, episodes } = title;
  const type = title.type === 'movie' ? 'movie' : 'series';

  async function media(identity: ReturnType<typeof partyEpisodeIdentity>, showId: string | null | undefined) {
    // If the request fails, the catalogue's name is used.
    const show = showId && isAnimeCatalogId(catalogId) ? await getMetadata(type, showId).catch(() => null) : null;
    const name = historyTitleFor(catalogId, meta.name, show?.name);
    return {
      ...omitNullish({ ...identity, poster: meta.poster }),
      imdbId: identity.imdbId,
      type,
      title: name,
    } as const;
  }

  if (type === 'movie') {
    const videoId = filmIdOf(catalogId, meta);
    return media(partyEpisodeIdentity({ catalogId, trackingImdbId: trackingId, videoId }), trackingId);
  }
  const start = startEpisode(title);
  if (!start) return null;
  // Without a season, the party watches the video as a title of its own.
  if (start.season === NO_SEASON) return media(partyEpisodeIdentity({ catalogId: start.video.id }), null);
  const tracking = episodeTrackingFor(start.video, episodes.context);
  const identity = partyEpisodeIdentity({
    catalogId,
    trackingImdbId: tracking.trackingImdbId ?? (tracking.untracked ? null : trackingId),
    season: tracking.season ?? start.season,
    episode: tracking.episode ?? start.episode,
    videoId: start.video.id,
  });
  return media(identity, tracking.trackingImdbId);
}
