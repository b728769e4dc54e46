import { MAX_MEDIA_SERVERS, type MediaServerEntry, type MediaServerFlavor } from './mediaServerTypes';

const MAX_HIDDEN_VIEWS = 64;
const MAX_VIEW_ID_LENGTH = 128;

function text(value: unknown, maxLength: number): string | undefined {
  return typeof value === 'string' ? value.trim().slice(0, maxLength) || undefined : undefined;
}

function readEntry(value: unknown): MediaServerEntry | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const given = value as Record<string, unknown>;
  const { type } = given;
  const id = text(given.id, 64);
  const name = text(given.name, 120);
  const address = text(given.address, 512);
  const serverId = text(given.serverId, 128);
  const userName = text(given.userName, 120);
  if (type !== 'jellyfin' && type !== 'emby') return undefined;
  if (!id || !name || !address || !serverId || !userName) return undefined;
  const awayAddress = text(given.awayAddress, 512);
  const userId = text(given.userId, 128);
  const views = Array.isArray(given.hiddenViews) ? given.hiddenViews : [];
  const hiddenViews = [
    ...new Set(
      views.filter(
        (view): view is string => typeof view === 'string' && view !== '' && view.length <= MAX_VIEW_ID_LENGTH,
      ),
    ),
  ].slice(0, MAX_HIDDEN_VIEWS);
  return {
    id,
    type,
    name,
    address,
    ...(awayAddress && { awayAddress }),
    serverId,
    userName,
    ...(userId && { userId }),
    ...(given.enabled === false && { enabled: false }),
    ...(hiddenViews.length > 0 && { hiddenViews }),
  };
}

/** Returns the valid entries. Incomplete ones are left out, not repaired. */
export function sanitizeMediaServerEntries(value: unknown): MediaServerEntry[] {
  const entries = new Map<string, MediaServerEntry>();
  for (const item of Array.isArray(value) ? value : []) {
    if (entries.size === MAX_MEDIA_SERVERS) break;
    const entry = readEntry(item);
    if (entry && !entries.has(entry.id)) entries.set(entry.id, entry);
  }
  return [...entries.values()];
}

/**
 * Merges this device's changes since the last sync (the differences between `known` and `own`) into the account's list.
 * Keeps what other devices have linked or unlinked meanwhile.
 */
export function joinMediaServers(
  known: readonly MediaServerEntry[],
  own: readonly MediaServerEntry[],
  account: readonly MediaServerEntry[],
): MediaServerEntry[] {
  const find = (list: readonly MediaServerEntry[], id: string) => list.find((entry) => entry.id === id);
  const isLinkedHere = ({ id }: MediaServerEntry) => !find(known, id) && !find(account, id);
  const left = account.flatMap((entry) => {
    const [before, now] = [find(known, entry.id), find(own, entry.id)];
    if (!now) return before ? [] : entry;
    return JSON.stringify(now) === JSON.stringify(before) ? entry : now;
  });
  return [...left, ...own.filter(isLinkedHere)].slice(0, MAX_MEDIA_SERVERS);
}

export function isEntryEnabled(entry: MediaServerEntry): boolean {
  return entry.enabled !== false;
}

export function flavorName(flavor: MediaServerFlavor): string {
  return flavor === 'jellyfin' ? 'Jellyfin' : 'Emby';
}

const authorityOf = (address: string): string =>
  (/^[a-z][a-z\d+.-]*:\/\/([^/?#]*)/i.exec(address)?.[1] ?? address).toLowerCase();

/** Names by entry id. Servers with the same name also show their kind, or their address if the kind is the same too. */
export function serverDisplayNames(entries: readonly MediaServerEntry[]): Map<string, string> {
  const plain = (name: string) => name.trim().toLowerCase();
  return new Map(
    entries.map((entry) => {
      const { id, name, type, address } = entry;
      const namesakes = entries.filter((other) => plain(other.name) === plain(name));
      if (namesakes.length < 2) return [id, name];
      const differInKind = namesakes.some((other) => other.type !== type);
      return [id, `${name} (${differInKind ? flavorName(type) : authorityOf(address)})`];
    }),
  );
}

export function shownServers(entries: readonly MediaServerEntry[]): MediaServerEntry[] {
  const names = serverDisplayNames(entries);
  return entries.filter(isEntryEnabled).map((entry) => ({ ...entry, name: names.get(entry.id) ?? entry.name }));
}
