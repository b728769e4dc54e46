import type { InstalledAddon } from '../addonTypes';

/**
 * A key that is equal for URLs of the same add-on. The letter case of scheme and host doesn't matter, and an install
 * link with its own scheme equals the https link. http and https are different.
 */
export function addonUrlKey(url: unknown): string {
  if (typeof url !== 'string') return '';
  return url
    .trim()
    .replace(/^(?!https?:)[a-z][a-z\d+.-]*:\/\//i, 'https://')
    .replace(/^[a-z][a-z\d+.-]*:\/\/[^/?#]*/i, (origin) => origin.toLowerCase());
}

export const renumbered = (list: readonly InstalledAddon[]): InstalledAddon[] =>
  list.map((addon, sortOrder) => ({ ...addon, sortOrder }));

export const inSortOrder = <Addon extends { sortOrder?: number }>(list: readonly Addon[]): Addon[] =>
  list.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0));

/** Removes add-ons with the same URL. Returns the same array if there are none. */
export function collapseDuplicateAddons(list: InstalledAddon[]): InstalledAddon[] {
  const seen = new Set<string>();
  const kept = inSortOrder(list).filter(({ manifestUrl }) => {
    const key = addonUrlKey(manifestUrl);
    if (!key) return true;
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  });
  return kept.length === list.length ? list : renumbered(kept);
}

/**
 * The ids by which a profile may have switched the add-on off. Earlier ids count unless another add-on has them now.
 */
export function allIdsOf({ id, manifest }: InstalledAddon, list: readonly InstalledAddon[]): string[] {
  const earlier = manifest.earlierIds ?? [];
  return [id, ...earlier.filter((one) => !list.some((other) => other.id === one))];
}

export const isSwitchedOff = (addon: InstalledAddon, list: readonly InstalledAddon[], disabledIds: readonly string[]) =>
  allIdsOf(addon, list).some((id) => disabledIds.includes(id));

/** Disables the add-ons that the profile switched off. Returns the same array if there are none. */
export function withProfileSwitches(list: InstalledAddon[], disabledIds: readonly string[]) {
  const isOff = (addon: InstalledAddon) => addon.enabled && isSwitchedOff(addon, list, disabledIds);
  return list.some(isOff) ? list.map((addon) => (isOff(addon) ? { ...addon, enabled: false } : addon)) : list;
}

export const isCapabilityDisabled = (addon: InstalledAddon, capability: string): boolean =>
  Array.isArray(addon.disabledCapabilities) && addon.disabledCapabilities.includes(capability);
