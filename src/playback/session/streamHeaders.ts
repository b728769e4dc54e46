import type { StreamHints } from '#/addons/addonTypes';

export type HeaderMap = Record<string, string>;

export const DEFAULT_HEADERS: Readonly<HeaderMap> = {
  'User-Agent':
    'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/131.0.0.0 Mobile Safari/537.36',
};

/** Merges headers by case-insensitive name. Later ones win and keep their spelling, empty ones are dropped. */
export function mergeHeaders(...maps: (Readonly<HeaderMap> | undefined)[]): HeaderMap {
  const byName = new Map<string, [string, string]>();
  for (const [rawName, rawValue] of maps.flatMap((map) => Object.entries(map ?? {}))) {
    const name = rawName.trim();
    const value = String(rawValue ?? '').trim();
    if (!name || !value) continue;
    byName.delete(name.toLowerCase());
    byName.set(name.toLowerCase(), [name, value]);
  }
  return Object.fromEntries(byName.values());
}

/** Drops the Range header, since the video view sets its own. */
export function normalizeStreamHeaders(hints?: StreamHints): HeaderMap {
  const merged = mergeHeaders(DEFAULT_HEADERS, hints?.proxyHeaders?.request ?? hints?.headers);
  return Object.fromEntries(Object.entries(merged).filter(([name]) => name.toLowerCase() !== 'range'));
}

export const normalizeStreamResponseHeaders = (hints?: StreamHints): HeaderMap =>
  mergeHeaders(hints?.proxyHeaders?.response);
