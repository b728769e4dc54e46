import { profileService } from '#/account/profileService';
import { catalogService } from '#/addons/titles/catalogService';
import { isKidGenre, isKidSafeMeta } from '#/addons/titles/kidSafe';
import { mapWithConcurrency } from '#/core/mapWithConcurrency';
import type { MediaServerClient } from '../../client/mediaServerClient';
import type { ServerItemQuery } from '../../client/serverLibrary';
import { resolveServerImdb, withResolvedImdb } from '../../play/serverImdb';
import type { ServerItem } from '../../rules/serverItems';

const KID_FIELDS = 'ProviderIds,ProductionYear,Genres,Overview';

const AT_A_TIME = 6;

/**
 * Checks a title with the data of the server and of the catalogue. Episodes are checked by their series. If the
 * catalogue can't tell whether a title is for kids, the title must have a children's genre on the server. The titles in
 * a collection are checked when it is opened.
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

/** The items that the active profile may see. For kids, this leaves out items whose look-up fails. */
export async function allowedItems(client: MediaServerClient, items: readonly ServerItem[]): Promise<ServerItem[]> {
  if (!profileService.getActiveProfileIsKid()) return [...items];
  const allowed = new Set<ServerItem>();
  await mapWithConcurrency(items, AT_A_TIME, async (item) => {
    if (await isForKids(client, item)) allowed.add(item);
  });
  return items.filter((item) => allowed.has(item));
}

/** For kids, also requests the fields that `isForKids` needs. */
export const requestItems = (client: MediaServerClient, query: ServerItemQuery) =>
  client.items(profileService.getActiveProfileIsKid() ? { ...query, fields: KID_FIELDS } : query);

export const shownItems = async (client: MediaServerClient, items: readonly ServerItem[]): Promise<ServerItem[]> =>
  withResolvedImdb(await allowedItems(client, items));

export const unmatchedId = (item: ServerItem): string => `mediaserver:${item.Id}`;
