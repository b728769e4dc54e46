import type { AddonManifest, InstalledAddon } from '../addonTypes';
import { addonUrlKey, renumbered } from './addonListOps';
import { seedOf } from './defaultAddonSeeds';

/**
 * A change to the list of add-ons. Edits describe the operation and not its result, since the account's list may differ
 * by the time they are applied.
 */
export type AddonEdit =
  | {
      /** "update" skips add-ons that aren't installed, and "restore" those that are. */
      kind: 'install' | 'update' | 'restore';
      manifestUrl: string;
      manifest: AddonManifest;
      /** ISO date of the edit. */
      at: string;
    }
  | { kind: 'remove'; id: string }
  | { kind: 'switch'; id: string; enabled: boolean }
  | { kind: 'capability'; id: string; capability: string; enabled: boolean }
  | { kind: 'order'; ids: readonly string[] };

type PutEdit = Extract<AddonEdit, { manifestUrl: string }>;

/**
 * Adds an add-on, or replaces the installed one that has the same URL, or else the same id. The new version keeps the
 * position, and what the user has switched off. Its id is the manifest's, unless another add-on has that id.
 */
function put(list: readonly InstalledAddon[], { kind, manifestUrl, manifest: given, at }: PutEdit): InstalledAddon[] {
  const key = addonUrlKey(manifestUrl);
  const hasId = given.id.trim() !== '';
  const sameAddress = list.find((addon) => addonUrlKey(addon.manifestUrl) === key);
  const old = sameAddress ?? list.find(({ id }) => hasId && id === given.id);
  if (kind === 'update' && !sameAddress) return [...list];
  if (kind === 'restore' && old) return [...list];
  const seed = sameAddress && seedOf(sameAddress);
  const manifest = seed ? { ...given, seededAs: seed.id } : given;
  if (old) {
    const isIdFree = hasId && !list.some((addon) => addon !== old && addon.id === given.id);
    const id = isIdFree ? given.id : old.id;
    const earlierIds = [...new Set([...(old.manifest.earlierIds ?? []), old.id])].filter((one) => one !== id);
    const noted = earlierIds.length > 0 ? { ...manifest, earlierIds } : manifest;
    const replaced = { ...old, id, manifestUrl, manifest: noted };
    return list.map((addon) => (addon === old ? replaced : addon));
  }
  const added: InstalledAddon = {
    id: given.id,
    manifestUrl,
    manifest,
    enabled: true,
    sortOrder: Math.max(-1, ...list.map(({ sortOrder = 0 }) => sortOrder)) + 1,
    installedAt: at,
    disabledCapabilities: [],
  };
  return [...list, added];
}

const change = (list: readonly InstalledAddon[], id: string, changed: (addon: InstalledAddon) => InstalledAddon) =>
  list.map((addon) => (addon.id === id ? changed(addon) : addon));

function applyEdit(list: readonly InstalledAddon[], edit: AddonEdit): InstalledAddon[] {
  switch (edit.kind) {
    case 'remove':
      return renumbered(list.filter(({ id }) => id !== edit.id));
    case 'switch':
      return change(list, edit.id, (addon) => ({ ...addon, enabled: edit.enabled }));
    case 'capability':
      return change(list, edit.id, ({ disabledCapabilities = [], ...addon }) => {
        const others = disabledCapabilities.filter((name) => name !== edit.capability);
        return { ...addon, disabledCapabilities: edit.enabled ? others : [...others, edit.capability] };
      });
    case 'order': {
      const named = edit.ids.flatMap((id) => list.find((addon) => addon.id === id) ?? []);
      // Add-ons that were installed on another device meanwhile come last.
      const others = list.filter(({ id }) => !edit.ids.includes(id));
      return renumbered([...named, ...others]);
    }
    default:
      return put(list, edit);
  }
}

export const applyEdits = (list: readonly InstalledAddon[], edits: readonly AddonEdit[]): InstalledAddon[] =>
  edits.reduce(applyEdit, [...list]);
