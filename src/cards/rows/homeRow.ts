import type { CatalogItem } from '#/addons/addonTypes';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';

/** A row of titles: a catalogue of an add-on, or what a media server gives. */
export interface HomeRow {
  id: string;
  title: string;
  /** "movie", "series" or a type that an add-on declares. */
  type: string;
  /** The catalogue's own id. */
  catalog: string;
  addonId: string;
  addonName: string;
  /** Empty until it has loaded. */
  items: readonly CatalogItem[];
  /** Only what is in progress on the linked servers. */
  continueItems?: readonly ContinueWatchingItem[];
  /** Shown beside the title, where that tells rows apart. */
  source?: string;
}
