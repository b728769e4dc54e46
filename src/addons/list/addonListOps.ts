import type { AddonManifest, InstalledAddon } from '../addonTypes';

/**
 * What two addresses of one add-on have in common: the letter case of scheme and host doesn't count, and an install
 * link in a scheme of its own is the same as its https link. http and https are two addresses.
 */
function addonUrlKey(url: unknown): string {
  if (typeof url !== 'string') return '';
  return url
    .trim()
    .replace(/^(?!https?:)[a-z][a-z\d+.-]*:\/\//i, 'https://')
    .replace(/^[a-z][a-z\d+.-]*:\/\/[^/?#]*/i, (origin) => origin.toLowerCase());
}

const usableId = (id: unknown): id is string => typeof id === 'string' && id.trim() !== '';

/**
 * Puts an add-on into the list. One with the same address, else one with the same id, is replaced in its place and keeps
 * its switches; it takes over the manifest's id unless another add-on has that already.
 */
export function upsertInstalledAddon(
  list: readonly InstalledAddon[],
  manifestUrl: string,
  manifest: AddonManifest,
  create: (id: string) => InstalledAddon,
): { list: InstalledAddon[]; addon: InstalledAddon; replaced: boolean } {
  const key = addonUrlKey(manifestUrl);
  const sameAddress = key ? list.findIndex((addon) => addonUrlKey(addon.manifestUrl) === key) : -1;
  const sameId = usableId(manifest.id) ? list.findIndex((addon) => addon.id === manifest.id) : -1;
  const position = sameAddress >= 0 ? sameAddress : sameId;
  const old = list[position];
  if (!old) {
    const addon = create(manifest.id);
    return { list: [...list, addon], addon, replaced: false };
  }
  const isIdFree = usableId(manifest.id) && !list.some(({ id }, at) => at !== position && id === manifest.id);
  const addon = { ...old, id: isIdFree ? manifest.id : old.id, manifestUrl, manifest };
  return { list: list.with(position, addon), addon, replaced: true };
}

export const renumbered = (list: readonly InstalledAddon[]): InstalledAddon[] =>
  list.map((addon, sortOrder) => ({ ...addon, sortOrder }));

/** The order in which add-ons are asked; those with the same number stay as they stand. */
export const inSortOrder = <Addon extends { sortOrder?: number }>(list: readonly Addon[]): Addon[] =>
  list.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0));

/** Only the address tells add-ons apart here. Without a duplicate the answer is the very same list. */
export function collapseDuplicateAddons(list: InstalledAddon[]): { list: InstalledAddon[]; removed: number } {
  const seen = new Set<string>();
  const kept = inSortOrder(list).filter(({ manifestUrl }) => {
    const key = addonUrlKey(manifestUrl);
    if (!key) return true;
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  });
  const removed = list.length - kept.length;
  return removed === 0 ? { list, removed } : { list: renumbered(kept), removed };
}

/** The list as one profile sees it. It is the very same list when the profile switched nothing off. */
export function withProfileSwitches(list: InstalledAddon[], disabledIds: readonly string[] | undefined) {
  const isOff = (addon: InstalledAddon) => addon.enabled && disabledIds?.includes(addon.id);
  return list.some(isOff) ? list.map((addon) => (isOff(addon) ? { ...addon, enabled: false } : addon)) : list;
}

export const isCapabilityDisabled = (addon: InstalledAddon, capability: string): boolean =>
  Array.isArray(addon.disabledCapabilities) && addon.disabledCapabilities.includes(capability);
