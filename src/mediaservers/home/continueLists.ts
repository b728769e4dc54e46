import type { MediaServerClient } from '../client/mediaServerClient';
import { withResolvedImdb } from '../play/serverImdb';
import { imdbOfServerItem, type ServerItem } from '../rules/serverItems';
import type { ContinueLists } from './serverContinue';

/** A series that fails to load gets null. */
async function seriesImdbIds(client: MediaServerClient, items: readonly ServerItem[]) {
  const ids = new Set(items.flatMap(({ Type, SeriesId }) => (Type === 'Episode' && SeriesId) || []));
  const pairs = [...ids].map(async (id) => {
    const series = await client.seriesItem(id).catch(() => null);
    const [resolved] = await withResolvedImdb(series ? [series] : []);
    return [id, resolved ? imdbOfServerItem(resolved) : null] as const;
  });
  return Object.fromEntries(await Promise.all(pairs));
}

/** Throws only if the titles in progress fail to load, since the next episodes are optional. */
export async function loadContinueLists(client: MediaServerClient, entryId: string): Promise<ContinueLists> {
  const [begun, nextUp] = await Promise.all([client.resume(), client.nextUp().catch(() => [])]);
  const [resume, seriesImdb] = await Promise.all([
    withResolvedImdb(begun),
    seriesImdbIds(client, [...begun, ...nextUp]),
  ]);
  return { entryId, resume, nextUp, seriesImdb };
}
