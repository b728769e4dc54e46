import type { CatalogItem } from '#/addons/addonTypes';
import type { RootNavigation } from '#/ui/navigation/routes';
import type { HomeRow } from './homeFeed';

/** An episode that a media server names: it opens its sources, where a title opens its page. */
interface ServerEpisode {
  season: number;
  episode: number;
}

type HomeItem = CatalogItem & { serverEpisode?: ServerEpisode };

export function openTitle(navigation: RootNavigation, item: HomeItem): void {
  const { id, type = 'movie', name, poster, serverEpisode } = item;
  if (!serverEpisode) {
    navigation.navigate('Metadata', { id, type });
    return;
  }
  const { season, episode } = serverEpisode;
  navigation.navigate('Streams', {
    id,
    type: 'series',
    episodeId: `${id}:${season}:${episode}`,
    season,
    episode,
    ...(name && { title: name }),
    ...(poster && { poster }),
  });
}

export function openCatalog(navigation: RootNavigation, { id, title }: HomeRow): void {
  if (id.startsWith('mediaserver:')) navigation.navigate('MainTabs', { screen: 'Library' });
  else navigation.navigate('BrowseCatalog', { title, rowKey: id });
}
