import { catalogService } from '#/addons/titles/catalogService';
import { imdbOfServerItem, providerId, type ServerItem } from '../rules/serverItems';

type Resolve = (kind: 'movie' | 'series', catalogId: string) => Promise<string | null>;

/** An id such as "tmdb:603", for a film or series without an IMDb id on the server. */
function publicCatalogIdOf(item: ServerItem): string | null {
  if (item.Type !== 'Movie' && item.Type !== 'Series') return null;
  for (const provider of item.Type === 'Movie' ? (['tmdb', 'tvdb'] as const) : (['tvdb', 'tmdb'] as const)) {
    const id = providerId(item, provider);
    if (id && /^\d+$/.test(id)) return `${provider}:${id}`;
  }
  return null;
}

/** Returns null if no IMDb id is found or the request fails. */
export async function resolveServerImdb(
  item: ServerItem,
  resolve: Resolve = catalogService.resolveTrackingIdOrThrow,
): Promise<string | null> {
  const own = imdbOfServerItem(item);
  const catalogId = own ? null : publicCatalogIdOf(item);
  if (!catalogId) return own;
  const found = await resolve(item.Type === 'Movie' ? 'movie' : 'series', catalogId).catch(() => null);
  return found && /^tt\d+$/.test(found) ? found : null;
}

/** Adds missing IMDb ids to the items, where they can be found. */
export function withResolvedImdb(items: readonly ServerItem[], resolve?: Resolve): Promise<ServerItem[]> {
  return Promise.all(
    items.map(async (item) => {
      const Imdb = imdbOfServerItem(item) ? null : await resolveServerImdb(item, resolve);
      return Imdb ? { ...item, ProviderIds: { ...item.ProviderIds, Imdb } } : item;
    }),
  );
}
