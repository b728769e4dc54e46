import type { AddonMeta } from '#/addons/addonTypes';
import { catalogService } from '#/addons/titles/catalogService';
import { onActiveMediaServers } from '#/core/servers/activeMediaServers';
import type { MediaServerClient } from '../client/mediaServerClient';
import { firstYear, serverText } from '../rules/serverItems';

export interface ServerTitleTarget {
  type: 'movie' | 'series';
  /** For episodes, the series' id. */
  imdbId: string;
  title?: string;
  season?: number;
  episode?: number;
}

const FOUND_MS = 600_000;
const MISSING_MS = 60_000;

export function createTitleMatching(
  getMetadata: (type: string, id: string) => Promise<AddonMeta | null>,
  now: () => number,
) {
  const matches = new Map<string, { value: string | null; at: number }>();

  async function cachedMatch(key: string, find: () => Promise<string | null>): Promise<string | null> {
    const match = matches.get(key);
    if (match && now() - match.at <= (match.value ? FOUND_MS : MISSING_MS)) return match.value;
    const value = await find();
    matches.set(key, { value, at: now() });
    return value;
  }

  async function lookup(client: MediaServerClient, { type, imdbId, title }: ServerTitleTarget) {
    // If the metadata fails to load, the server can still be searched by `title`, and Emby by id. If neither is
    // possible, this throws, since null would mean that the server doesn't have the title.
    const canDoWithout = !!title || client.flavor === 'emby';
    const meta = await getMetadata(type, imdbId).catch((error) => (canDoWithout ? null : Promise.reject(error)));
    return client.lookup({
      type,
      imdbId,
      tvdbId: serverText(meta?.tvdb_id),
      tmdbId: serverText(meta?.moviedb_id),
      title: title || meta?.name,
      year: firstYear(meta?.year) ?? firstYear(meta?.releaseInfo) ?? undefined,
      originalTitle: meta?.original_name || meta?.originalTitle || meta?.original_title,
    });
  }

  return {
    /** Returns the server's id of a film or an episode, or null if the server doesn't have it. */
    async matchOnServer(client: MediaServerClient, entryId: string, target: ServerTitleTarget): Promise<string | null> {
      const { type, imdbId, season, episode } = target;
      const key = `${entryId}|${type}|${imdbId}`;
      const findTitle = () => cachedMatch(key, () => lookup(client, target));
      if (type === 'movie') return findTitle();
      if (season === undefined || episode === undefined) return null;
      const seriesId = await findTitle();
      return (
        seriesId && cachedMatch(`${key}|${season}|${episode}`, () => client.lookupEpisode(seriesId, season, episode))
      );
    },
    forget: () => matches.clear(),
  };
}

const matching = createTitleMatching((type, id) => catalogService.getMetadata(type, id), Date.now);
onActiveMediaServers((now, before) => {
  if (now.profileId !== before.profileId) matching.forget();
});

export const { matchOnServer } = matching;
