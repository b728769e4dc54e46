import type { AddonVideo } from '#/addons/addonTypes';
import { catalogService } from '#/addons/titles/catalogService';
import { useLoaded } from '#/core/useLoaded';
import { useDownloads } from '#/downloads/DownloadProvider';
import { episodeIdOf } from '#/downloads/downloadTypes';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { findCurrentEpisodeIndex, withEpisodeTitles } from '#/library/episodes/episodeHelpers';
import { needsServerEpisodeMap, sequelCatalogIds } from '#/library/episodes/episodeIdMapping';
import { seriesEpisodeCache } from '#/library/episodes/seriesEpisodeCache';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { PlayerIdentity } from '../usePlayerIdentity';
import { downloadedEpisodeAfter, type EpisodeList, findNextCour, inPlayingOrder } from './episodeList';

const NO_VIDEOS: readonly AddonVideo[] = [];

/** The playing series' episodes. Empty for films and while loading. */
export function useEpisodeList(route: PlayerRouteParams, identity: PlayerIdentity): EpisodeList {
  const { contentId, season, episode, trackingId, animeTitle } = identity;
  const series = useLoaded(route.type === 'series' && contentId, async (id) => {
    const meta = await catalogService.getMetadata('series', id);
    const videos = withEpisodeTitles(meta?.videos ?? []);
    return { videos, sorted: inPlayingOrder(videos), sequelIds: sequelCatalogIds(meta) };
  });
  const { videos = NO_VIDEOS, sorted = NO_VIDEOS, sequelIds = [] } = series ?? {};

  const serverMap = useLoaded(needsServerEpisodeMap(videos, contentId) && contentId, (id) =>
    catalogService.getEpisodeMap(id).catch(() => {
      console.warn(`[Player] episode map for ${id} unavailable; unmapped episodes will not be tracked`);
      return null;
    }),
  );
  const context = { catalogId: contentId ?? '', titleImdbId: trackingId, serverMap };
  const index = findCurrentEpisodeIndex(sorted, { videoId: route.episodeId, season, episode }, contentId);
  const current = sorted[index];

  const endsCour = isAnimeCatalogId(contentId) && index === sorted.length - 1 && sequelIds.length > 0;
  // `serverMap` is part of the key, since it may load last and can be needed to identify the episode.
  const courKey = endsCour && current && animeTitle && `${current.id}|${serverMap?.imdbId}`;
  const nextCour = useLoaded(courKey, () =>
    findNextCour({ current, context, sequelIds, wholeSeries: animeTitle?.videos ?? [] }, (id) =>
      catalogService.getMetadata('series', id),
    ),
  );

  // Also known offline, unlike `videos`.
  const listed = (contentId && seriesEpisodeCache.peek(contentId)?.videos) || NO_VIDEOS;
  const download = useDownloads(({ downloads }) => downloadedEpisodeAfter(identity, downloads, listed));
  const downloadedId = download && episodeIdOf(download);
  const downloadedNext = downloadedId
    ? { id: downloadedId, title: download.episodeTitle, season: download.season, episode: download.episode }
    : undefined;

  return { videos, sorted, index, current, context, nextCour, downloadedNext };
}
