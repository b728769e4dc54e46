import type { ServerView } from '../client/serverLibrary';

const ITEM_TYPES = { movies: 'Movie', tvshows: 'Series', boxsets: 'BoxSet' } as const;

export interface VideoLibrary extends ServerView {
  itemType: (typeof ITEM_TYPES)[keyof typeof ITEM_TYPES];
}

/** Libraries of films, series and collections. Others, such as music and photos, are never shown. */
export function videoLibraries(views: readonly ServerView[]): VideoLibrary[] {
  return views.flatMap((view) => {
    const itemType = Object.entries(ITEM_TYPES).find(([kind]) => kind === view.collectionType)?.[1];
    return itemType ? { ...view, itemType } : [];
  });
}
