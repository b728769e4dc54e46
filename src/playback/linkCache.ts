import { extractInfoHash } from '#/addons/streams/infoHash';
import { isFresh } from '#/core/caching';
import { isSecretUrl } from '#/core/servers/secretBases';
import { storage } from '#/core/storage';
import { asRecord, isRecord } from '#/core/values/records';

// Caches the last played link of each film and episode, so that resuming needs no new search.

interface PlayedLink {
  url: string;
  headers?: Record<string, string>;
  responseHeaders?: Record<string, string>;
  infoHash?: string;
  fileIdx?: number;
  /** Title of the release, else of the film. */
  title?: string;
  addonId?: string;
}

export interface CachedLink extends PlayedLink {
  cachedAtMs: number;
}

const LINK_CACHE_TTL_MS = 7 * 24 * 3600 * 1000;
const LINK_CACHE_MAX_ENTRIES = 50;

type Id = string | null | undefined;
type Count = number | null | undefined;
type Entry = [key: string, link: CachedLink];

const linkCacheKey = (titleId: Id, season: Count, episode: Count) => `${titleId}:${season ?? ''}:${episode ?? ''}`;

function readEntries(profileId: Id): Entry[] {
  const stored = profileId ? storage.getJSON(`link_cache_${profileId}`) : null;
  return Object.entries(asRecord(stored)).filter(
    (entry): entry is Entry => isRecord(entry[1]) && typeof entry[1].url === 'string' && entry[1].url !== '',
  );
}

function writeEntries(profileId: Id, entries: Entry[]): void {
  if (entries.length === 0) storage.removeItem(`link_cache_${profileId}`);
  else storage.setJSON(`link_cache_${profileId}`, Object.fromEntries(entries));
}

function findLink(profileId: Id, titleId: Id, season: Count, episode: Count): CachedLink | undefined {
  const wanted = linkCacheKey(titleId, season, episode);
  return readEntries(profileId).find(([key]) => key === wanted)?.[1];
}

function removeLinks(profileId: Id, goes: (key: string) => boolean): void {
  const entries = readEntries(profileId);
  const kept = entries.filter(([key]) => !goes(key));
  if (kept.length < entries.length) writeEntries(profileId, kept);
}

/** URLs of the user's own servers are never cached: playing one only removes the title's earlier link. */
export function saveCachedLink(profileId: Id, titleId: Id, season: Count, episode: Count, link: PlayedLink): void {
  const { url, headers, responseHeaders, fileIdx, title, addonId } = link;
  if (!profileId || !titleId || !url) return;
  if (isSecretUrl(url)) {
    removeCachedLink(profileId, titleId, season, episode);
    return;
  }
  const key = linkCacheKey(titleId, season, episode);
  const infoHash = extractInfoHash(link.infoHash) ?? (link.infoHash || undefined);
  const saved = { url, headers, responseHeaders, infoHash, fileIdx, title, addonId, cachedAtMs: Date.now() };
  const others = readEntries(profileId)
    .filter(([other]) => other !== key)
    .sort(([, a], [, b]) => (b.cachedAtMs || 0) - (a.cachedAtMs || 0));
  writeEntries(profileId, [[key, saved], ...others.slice(0, LINK_CACHE_MAX_ENTRIES - 1)]);
}

/** With `savedInfoHash`, returns only a link to that torrent's file. */
export function getCachedLink(
  profileId: Id,
  titleId: Id,
  season: Count,
  episode: Count,
  { savedInfoHash, savedFileIdx }: { savedInfoHash?: Id; savedFileIdx?: Count },
): CachedLink | null {
  const link = findLink(profileId, titleId, season, episode);
  if (!link || !isFresh(link.cachedAtMs, LINK_CACHE_TTL_MS, Date.now())) return null;
  const hash = extractInfoHash(savedInfoHash);
  if (!hash) return link;
  const isSameFile = savedFileIdx == null || link.fileIdx == null || link.fileIdx === savedFileIdx;
  return extractInfoHash(link.infoHash) === hash && isSameFile ? link : null;
}

export const removeCachedLink = (profileId: Id, titleId: Id, season?: Count, episode?: Count): void =>
  removeLinks(profileId, (key) => key === linkCacheKey(titleId, season, episode));

const removeCachedLinksForTitle = (profileId: Id, titleId: Id): void =>
  removeLinks(profileId, (key) => key.startsWith(`${titleId}:`));

/** Called when something leaves the history. Without season and episode, removes all links of the title. */
export function forgetCachedLinks(profileId: string, titleId: string, season?: number, episode?: number): void {
  if (season === undefined && episode === undefined) removeCachedLinksForTitle(profileId, titleId);
  else removeCachedLink(profileId, titleId, season, episode);
}

/**
 * Headers for a URL from the history, which stores none. Ignores the link's expiry, since the headers still belong to
 * that URL.
 */
export function cachedHeadersForUrl(
  profileId: Id,
  titleId: Id,
  season: Count,
  episode: Count,
  url: Id,
): Pick<PlayedLink, 'headers' | 'responseHeaders'> | null {
  const link = findLink(profileId, titleId, season, episode);
  if (!link || link.url !== url || !(link.headers || link.responseHeaders)) return null;
  return { headers: link.headers, responseHeaders: link.responseHeaders };
}
