import { type CatalogService, catalogService } from '#/addons/titles/catalogService';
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

export function createTitleMatching(getMetadata: CatalogService['getMetadataOrThrow'], now: () => number) {
  /** `ids` are null if nothing was found without the title's metadata, which failed to load. */
  const matches = new Map<string, { ids: string[] | null; at: number }>();

  async function cachedMatch(key: string, find: () => Promise<string[] | null>): Promise<string[]> {
    let match = matches.get(key);
    if (!match || now() - match.at > (match.ids?.length ? FOUND_MS : MISSING_MS)) {
      match = { ids: await find(), at: now() };
      matches.set(key, match);
    }
    if (!match.ids) throw new Error('The title needs its metadata to be found');
    return match.ids;
  }

  async function lookup(client: MediaServerClient, { type, imdbId, title }: ServerTitleTarget) {
    const meta = await getMetadata(type, imdbId).catch(() => undefined);
    const ids = await client.lookup({
      type,
      imdbId,
      tvdbId: serverText(meta?.tvdb_id),
      tmdbId: serverText(meta?.moviedb_id),
      title: title || meta?.name,
      year: firstYear(meta?.year) ?? firstYear(meta?.releaseInfo) ?? undefined,
      originalTitle: meta?.original_name || meta?.originalTitle || meta?.original_title,
    });
    return meta === undefined && ids.length === 0 ? null : ids;
  }

  return {
    /** Returns the server's id of a film or an episode, or null if the server doesn't have it. */
    async matchOnServer(client: MediaServerClient, entryId: string, target: ServerTitleTarget): Promise<string | null> {
      const { type, imdbId, title, season, episode } = target;
      const key = [entryId, type, imdbId, title].join('|');
      const findTitle = () => cachedMatch(key, () => lookup(client, target));
      if (type === 'movie') return (await findTitle())[0] ?? null;
      if (season === undefined || episode === undefined) return null;
      const series = await findTitle();
      if (series.length === 0) return null;
      const [match = null] = await cachedMatch(`${key}|${season}|${episode}`, async () => {
        // The libraries may have different seasons.
        for (const id of series) {
          const found = await client.lookupEpisode(id, season, episode);
          if (found) return [found];
        }
        return [];
      });
      return match;
    },
    forget: () => matches.clear(),
  };
}

const matching = createTitleMatching(catalogService.getMetadataOrThrow, Date.now);
onActiveMediaServers((now, before) => {
  if (now.profileId !== before.profileId) matching.forget();
});

export const { matchOnServer, forget: forgetMatches } = matching;
