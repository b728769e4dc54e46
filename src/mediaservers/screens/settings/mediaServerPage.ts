import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { useMediaServers } from '../../useMediaServers';

/** With `entry`, the link page signs in to that server again. */
export type MediaServerPage =
  { kind: 'link'; flavor: MediaServerFlavor; entry?: MediaServerEntry } | { kind: 'linked'; entryId: string };

/** Returns undefined without a page, and for a server that is no longer linked. */
export function useMediaServerPageTitle(page: MediaServerPage | null): string | undefined {
  const { servers } = useMediaServers();
  if (page?.kind === 'link') return flavorName(page.flavor);
  return servers.find(({ entry }) => entry.id === page?.entryId)?.entry.name;
}
