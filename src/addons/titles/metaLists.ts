import type { AddonMeta } from '../addonTypes';

/** Names from a list, or from one text with commas between them. */
export function metaList(value: unknown): string[] {
  const parts = typeof value === 'string' ? value.split(',') : Array.isArray(value) ? value : [];
  return parts.flatMap((part) => (typeof part === 'string' && part.trim() ? [part.trim()] : []));
}

const LISTS = ['director', 'writer', 'cast', 'genres'] as const;

export function normalizeMetaLists(meta: AddonMeta): AddonMeta {
  const normalized = { ...meta };
  for (const name of LISTS) {
    // An absent list stays absent, and so does one that the add-on gave as null.
    if (meta[name] != null) normalized[name] = metaList(meta[name]);
  }
  return normalized;
}
