import type { CatalogItem } from '#/addons/addonTypes';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';

/** A row of titles from an add-on's catalogue or a media server. */
export interface HomeRow {
  id: string;
  title: string;
  /** "movie", "series" or a type that an add-on declares. */
  type: string;
  catalog: string;
  addonId: string;
  addonName: string;
  items: readonly CatalogItem[];
  /** Titles in progress. Only set for media servers. */
  continueItems?: readonly ContinueWatchingItem[];
  /** Name of the add-on or server, if the title alone would be ambiguous. */
  source?: string;
}
