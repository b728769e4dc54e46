import { profileService } from '#/account/profileService';
import { mapWithConcurrency } from '#/addons/catalogs/mapWithConcurrency';
import { catalogService } from '#/addons/titles/catalogService';
import { isKidGenre, isKidSafeMeta } from '#/addons/titles/kidSafe';
import type { MediaServerClient } from '../../client/mediaServerClient';
import type { ServerItemQuery } from '../../client/serverLibrary';
import { resolveServerImdb, withResolvedImdb } from '../../play/serverImdb';
import type { ServerItem } from '../../rules/serverItems';

const KID_FIELDS = 'ProviderIds,ProductionYear,Genres,Overview';

const AT_A_TIME = 6;

/**
 * Neither the server nor the catalogue may speak against a title, and an episode goes by its series. One that no
 * catalogue knows needs a genre for children on the server. A collection's members are judged when it is opened.
 */
async function isForKids(client: MediaServerClient, item: ServerItem): Promise<boolean> {
  const isDescribed = item.Genres && !item.SeriesId;
  const title = isDescribed ? item : await client.item(item.SeriesId ?? item.Id, KID_FIELDS);
  if (!title || !isKidSafeMeta({ genres: title.Genres, name: title.Name, description: title.Overview })) return false;
  if (title.Type === 'BoxSet') return true;
  const imdbId = await resolveServerImdb(title);
  const isBlocked = imdbId
    ? await catalogService.findKidBlock(title.Type === 'Movie' ? 'movie' : 'series', imdbId)
    : undefined;
  return !(isBlocked ?? !title.Genres?.some(isKidGenre));
}

/** Those that the active profile may see. What can't be looked up is kept from a kid. */
export async function allowedItems(client: MediaServerClient, items: readonly ServerItem[]): Promise<ServerItem[]> {
  if (!profileService.getActiveProfileIsKid()) return [...items];
  const allowed = new Set<ServerItem>();
  await mapWithConcurrency(items, AT_A_TIME, async (item) => {
    if (await isForKids(client, item)) allowed.add(item);
  });
  return items.filter((item) => allowed.has(item));
}

/** Asks also for what a kid's profile judges the items by. */
export const askItems = (client: MediaServerClient, query: ServerItemQuery) =>
  client.items(profileService.getActiveProfileIsKid() ? { ...query, fields: KID_FIELDS } : query);

export const shownItems = async (client: MediaServerClient, items: readonly ServerItem[]): Promise<ServerItem[]> =>
  withResolvedImdb(await allowedItems(client, items));

export const unmatchedId = (item: ServerItem): string => `mediaserver:${item.Id}`;
