import { MAX_MEDIA_SERVERS, type MediaServerEntry } from './mediaServerTypes';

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

/** The well-formed entries of any stored value. One that lacks something is left out, not repaired. */
export function sanitizeMediaServerEntries(value: unknown): MediaServerEntry[] {
  const entries = new Map<string, MediaServerEntry>();
  for (const item of Array.isArray(value) ? value : []) {
    if (entries.size === MAX_MEDIA_SERVERS) break;
    const entry = readEntry(item);
    if (entry && !entries.has(entry.id)) entries.set(entry.id, entry);
  }
  return [...entries.values()];
}

export function isEntryEnabled(entry: MediaServerEntry): boolean {
  return entry.enabled !== false;
}
