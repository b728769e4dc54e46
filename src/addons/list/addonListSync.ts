import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { debouncedPush } from '#/core/requests/debouncedPush';
import { tokenStore } from '#/core/session/tokenStore';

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

/**
 * The account's list of add-ons. An empty one is sent only after the account's own has been seen in this session: a fresh
 * device with nothing installed must not wipe it.
 */
export function createAddonListSync(api: ApiClient, currentSession: () => number) {
  let pulledInSession: number | undefined;

  return {
    debouncedPush,

    async pushAddons(addons: readonly SyncedAddon[], clientUpdatedAt = new Date().toISOString()): Promise<void> {
      if (addons.length > 0) {
        const rows = addons.map((addon, position) => ({
          id: addonSyncId(addon),
          manifestUrl: addon.manifestUrl,
          manifest: typeof addon.manifest === 'string' ? addon.manifest : JSON.stringify(addon.manifest),
          enabled: addon.enabled ?? true,
          sortOrder: addon.sortOrder ?? position,
          disabledCapabilities: addon.disabledCapabilities ?? [],
        }));
        await api.put('/sync/addons', { addons: rows, clientUpdatedAt });
      } else if (pulledInSession === currentSession()) {
        await api.delete('/sync/addons', { data: { clientUpdatedAt } });
      } else {
        console.warn(
          '[sync] Skipping addon clear: addons not pulled yet this session (guards against wiping the account).',
        );
      }
    },

    async pullAddons(): Promise<PulledAddons> {
      const session = currentSession();
      const { addons, addonsSeededAt, removedDefaultAddonIds } = (await api.get('/sync/addons')).data;
      pulledInSession = session;
      return {
        addons: (Array.isArray(addons) ? addons : []).map((addon: SyncedAddon) => ({
          ...addon,
          disabledCapabilities: Array.isArray(addon.disabledCapabilities) ? addon.disabledCapabilities : [],
        })),
        addonsSeededAt: typeof addonsSeededAt === 'string' ? addonsSeededAt : null,
        removedDefaultAddonIds: Array.isArray(removedDefaultAddonIds)
          ? removedDefaultAddonIds.filter((id) => typeof id === 'string')
          : null,
      };
    },
  };
}

export type AddonListSync = ReturnType<typeof createAddonListSync>;

export const addonListSync = createAddonListSync(apiClient, tokenStore.currentSession);
