import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { isoTime } from '#/core/values/times';

/** What the account keeps of an installed add-on. */
interface SyncedAddon {
  id?: string | undefined;
  manifestUrl: string;
  /** The manifest, or its JSON text. */
  manifest: unknown;
  enabled?: boolean | undefined;
  sortOrder?: number | undefined;
  disabledCapabilities?: string[] | undefined;
}

export interface PulledAddons {
  addons: SyncedAddon[];
  /** ISO: when the account first had a list, so that an empty one later is the user's wish. */
  addonsSeededAt: string | null;
  removedDefaultAddonIds: string[] | null;
  /** ISO: when the account gave this answer. */
  readAt: string;
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value : undefined);

function hashOf(address: string): string {
  let hash = 5381;
  for (const character of address) hash = (Math.imul(hash, 33) ^ character.charCodeAt(0)) >>> 0;
  return hash.toString(36);
}

/** The add-on's name in the account's list. */
export function addonSyncId({ id, manifest, manifestUrl }: Partial<SyncedAddon>): string {
  const manifestId = typeof manifest === 'object' ? textOf((manifest as { id?: unknown } | null)?.id) : undefined;
  return textOf(id) ?? manifestId?.slice(0, 255) ?? `addon-${hashOf(manifestUrl ?? '')}`;
}

/** The account's list of add-ons. */
export function createAddonListSync(api: ApiClient) {
  return {
    /** The account keeps the list that was changed last, so `changedAt` has to be a time by the account's own clock. */
    async pushAddons(addons: readonly SyncedAddon[], changedAt: string): Promise<void> {
      if (addons.length === 0) {
        await api.delete('/sync/addons', { data: { clientUpdatedAt: changedAt } });
        return;
      }
      const rows = addons.map((addon, position) => ({
        id: addonSyncId(addon),
        manifestUrl: addon.manifestUrl,
        manifest: typeof addon.manifest === 'string' ? addon.manifest : JSON.stringify(addon.manifest),
        enabled: addon.enabled ?? true,
        sortOrder: addon.sortOrder ?? position,
        disabledCapabilities: addon.disabledCapabilities ?? [],
      }));
      await api.put('/sync/addons', { addons: rows, clientUpdatedAt: changedAt });
    },

    async pullAddons(): Promise<PulledAddons> {
      const { data, headers } = await api.get('/sync/addons');
      const { addons, addonsSeededAt, removedDefaultAddonIds } = data;
      // An answer without a list must not pass for an emptied one.
      if (!Array.isArray(addons)) throw new Error('The account answered without a list of add-ons');
      // The header has no fractions of a second.
      const answeredAt = Date.parse(headers.date ?? '') + 1000;
      return {
        addons: addons.map((addon: SyncedAddon) => ({
          ...addon,
          disabledCapabilities: Array.isArray(addon.disabledCapabilities) ? addon.disabledCapabilities : [],
        })),
        addonsSeededAt: typeof addonsSeededAt === 'string' ? addonsSeededAt : null,
        removedDefaultAddonIds: Array.isArray(removedDefaultAddonIds)
          ? removedDefaultAddonIds.filter((id) => typeof id === 'string')
          : null,
        readAt: isoTime(Math.max(Date.now(), answeredAt || 0)),
      };
    },
  };
}

export type AddonListSync = ReturnType<typeof createAddonListSync>;

export const addonListSync = createAddonListSync(apiClient);
