import { useEffect, useEffectEvent, useState } from 'react';
import { systemClock, withinBudget } from '#/core/clock';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import type { MediaServerClient } from '../../client/mediaServerClient';
import type { ServerItem } from '../../rules/serverItems';
import { useMediaServers } from '../../useMediaServers';
import { requestItems, shownItems } from './shownItems';

const SERVER_SEARCH_BUDGET_MS = 4000;
const MIN_QUERY_LENGTH = 2;
const SEARCH = { types: ['Movie', 'Series'], limit: 20, fields: 'ProviderIds,ProductionYear' };

export interface SearchSection {
  entry: MediaServerEntry;
  client: MediaServerClient;
  items: ServerItem[];
}

async function searchServer(entry: MediaServerEntry, client: MediaServerClient | null, searchTerm: string) {
  if (!client) return null;
  const asked = requestItems(client, { ...SEARCH, searchTerm });
  asked.catch((error) => reportMediaServerFailure('browse', error, 'step=search'));
  const result = await withinBudget(asked, SERVER_SEARCH_BUDGET_MS, systemClock);
  const items = await shownItems(client, result?.items ?? []);
  return items.length > 0 ? { entry, client, items } : null;
}

/** Search results of each signed-in server, in the order of their responses. */
export function useMediaServerSearch(query: string): { sections: SearchSection[]; isBusy: boolean } {
  const { activeServers, getClient } = useMediaServers();
  const words = query.trim();
  const entries = activeServers.flatMap(({ entry, signedIn }) =>
    signedIn && words.length >= MIN_QUERY_LENGTH ? entry : [],
  );
  const key = [words, ...entries.map(({ id }) => id)].join('\n');
  const [found, setFound] = useState<{ key: string; results: (SearchSection | null)[] }>({ key, results: [] });
  if (found.key !== key) setFound({ key, results: [] });

  const search = useEffectEvent(() =>
    entries.map(async (entry) => searchServer(entry, await getClient(entry.id), words)),
  );
  useEffect(() => {
    let isCurrent = true;
    for (const pending of search()) {
      void pending.then((result) => {
        if (isCurrent) setFound((last) => (last.key === key ? { key, results: [...last.results, result] } : last));
      });
    }
    return () => {
      isCurrent = false;
    };
  }, [key]);
  return { sections: found.results.filter((result) => result !== null), isBusy: found.results.length < entries.length };
}
