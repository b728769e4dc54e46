import type { CatalogItem } from '#/addons/addonTypes';
import type { HomeRow } from '#/cards/rows/homeRow';
import type { RootNavigation } from '#/ui/navigation/routes';

export function openTitle(navigation: RootNavigation, { id, type = 'movie' }: CatalogItem): void {
  navigation.navigate('Metadata', { id, type });
}

export function openCatalog(navigation: RootNavigation, { id, title }: HomeRow): void {
  if (id.startsWith('mediaserver:')) navigation.navigate('MainTabs', { screen: 'Library' });
  else navigation.navigate('BrowseCatalog', { title, rowKey: id });
}
