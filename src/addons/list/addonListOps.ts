import type { InstalledAddon } from '../addonTypes';

/**
 * What two addresses of one add-on have in common: the letter case of scheme and host doesn't count, and an install
 * link in a scheme of its own is the same as its https link. http and https are two addresses.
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

/** The order in which add-ons are asked; those with the same number stay as they stand. */
export const inSortOrder = <Addon extends { sortOrder?: number }>(list: readonly Addon[]): Addon[] =>
  list.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0));

/** Only the address tells add-ons apart here. Without a duplicate the answer is the very same list. */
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

/** Whatever a profile may have switched the add-on off by. An earlier id counts until another add-on goes by it. */
export function switchIdsOf({ id, manifest }: InstalledAddon, list: readonly InstalledAddon[]): string[] {
  const earlier = manifest.earlierIds ?? [];
  return [id, ...earlier.filter((one) => !list.some((other) => other.id === one))];
}

export const isSwitchedOff = (addon: InstalledAddon, list: readonly InstalledAddon[], disabledIds: readonly string[]) =>
  switchIdsOf(addon, list).some((id) => disabledIds.includes(id));

/** The list as one profile sees it. It is the very same list when the profile switched nothing off. */
export function withProfileSwitches(list: InstalledAddon[], disabledIds: readonly string[]) {
  const isOff = (addon: InstalledAddon) => addon.enabled && isSwitchedOff(addon, list, disabledIds);
  return list.some(isOff) ? list.map((addon) => (isOff(addon) ? { ...addon, enabled: false } : addon)) : list;
}

export const isCapabilityDisabled = (addon: InstalledAddon, capability: string): boolean =>
  Array.isArray(addon.disabledCapabilities) && addon.disabledCapabilities.includes(capability);
