import { type Message, message, t } from '#/i18n/messages';
import type { AddonCapability, AddonManifest, InstalledAddon } from '../addonTypes';
import { isCapabilityDisabled } from '../list/addonListOps';
import { resourceName } from '../protocol/addonResources';

const TOGGLEABLE_CAPABILITIES: readonly AddonCapability[] = ['catalog', 'meta', 'stream', 'subtitles'];

const CAPABILITY_LABELS: Readonly<Record<string, Message>> = {
  catalog: message('Catalog'),
  meta: message('Meta'),
  stream: message('Sources'),
  subtitles: message('Subtitles'),
  addon_catalog: message('Addon list'),
  player: message('Playback events'),
  library: message('Library events'),
};

/** Uses `hasOwn`, since an add-on may send any name, such as "constructor". */
export const capabilityLabel = (name: string): string =>
  Object.hasOwn(CAPABILITY_LABELS, name) ? t(CAPABILITY_LABELS[name]!) : name;

export const isToggleableCapability = (name: string): name is AddonCapability =>
  (TOGGLEABLE_CAPABILITIES as readonly string[]).includes(name);

/**
 * Lists each capability once, although some add-ons list a resource once for each type. Includes "catalog" for those
 * that list their catalogues only in `catalogs`.
 */
export function declaredCapabilities({ resources, catalogs }: Pick<AddonManifest, 'resources' | 'catalogs'>): string[] {
  const names = Array.isArray(resources) ? (resources.map(resourceName).filter((name) => !!name) as string[]) : [];
  return [...new Set(names.length > 0 && catalogs?.length ? [...names, 'catalog'] : names)];
}

/** Returns for example "v1.2.0 · Catalog, Sources". */
export function addonSubtitle(addon: InstalledAddon, isOffForProfile: boolean): string {
  const { version } = addon.manifest;
  return [version && `v${version}`, stateOf(addon, isOffForProfile)].filter(Boolean).join(' · ');
}

function stateOf(addon: InstalledAddon, isOffForProfile: boolean): string {
  if (!addon.enabled) return t('Off');
  if (isOffForProfile) return t('Off for this profile');
  const declared = declaredCapabilities(addon.manifest);
  const switchable = TOGGLEABLE_CAPABILITIES.filter((name) => declared.includes(name));
  const on = switchable.filter((name) => !isCapabilityDisabled(addon, name));
  return on.length === 0 && switchable.length > 0 ? t('Nothing on') : on.map(capabilityLabel).join(', ');
}

/** Returns undefined if the item can't move in that direction. */
export function moveInList(ids: readonly string[], id: string, step: -1 | 1): string[] | undefined {
  const from = ids.indexOf(id);
  const to = from + step;
  return from < 0 || to < 0 || to >= ids.length ? undefined : ids.toSpliced(from, 1).toSpliced(to, 0, id);
}
