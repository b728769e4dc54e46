import type { AddonMeta } from '../addonTypes';

/** Names from an array or a comma-separated text. */
export function metaList(value: unknown): string[] {
  const parts = typeof value === 'string' ? value.split(',') : Array.isArray(value) ? value : [];
  return parts.flatMap((part) => (typeof part === 'string' && part.trim() ? [part.trim()] : []));
}

const LISTS = ['director', 'writer', 'cast', 'genres'] as const;

export function normalizeMetaLists(meta: AddonMeta): AddonMeta {
  const normalized = { ...meta };
  for (const name of LISTS) {
    // Undefined and null stay as they are.
    if (meta[name] != null) normalized[name] = metaList(meta[name]);
  }
  return normalized;
}
