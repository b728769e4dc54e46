import { type Clock, systemClock } from '#/core/clock';
import { type ApiClient, type ApiEnvelope, apiClient } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import { isoTime, parseTime } from '#/core/values/times';

/** An installed add-on as the account stores it. */
interface SyncedAddon {
  id?: string;
  manifestUrl: string;
  /** The manifest, or its JSON text. */
  manifest: unknown;
  enabled?: boolean;
  sortOrder?: number;
  disabledCapabilities?: string[];
}

export interface PulledAddons {
  addons: SyncedAddon[];
  /** ISO date of the account's first list. If it is set, an empty list is the user's choice. */
  addonsSeededAt: string | null;
  removedDefaultAddonIds: string[] | null;
  /** ISO date of the response, by the backend's clock. */
  readAt: string;
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value : undefined);

function hashOf(address: string): string {
  let hash = 5381;
  for (const character of address) hash = (Math.imul(hash, 33) ^ character.charCodeAt(0)) >>> 0;
  return hash.toString(36);
}

/** The add-on's id in the account's list. */
export function addonSyncId({ id, manifest, manifestUrl }: Partial<SyncedAddon>): string {
  const manifestId = typeof manifest === 'object' ? textOf((manifest as { id?: unknown } | null)?.id) : undefined;
  return textOf(id) ?? manifestId?.slice(0, 255) ?? `addon-${hashOf(manifestUrl ?? '')}`;
}

function checkApplied({ data }: { data: ApiEnvelope<{ applied?: boolean }> }): void {
  if (data.data?.applied === false) throw new Error('The list of add-ons was changed meanwhile');
}

export function createAddonListSync(api: ApiClient, clock: Clock = systemClock) {
  return {
    /** Throws if the account's list changed after `readAt`. */
    async pushAddons(addons: readonly SyncedAddon[], readAt: string): Promise<void> {
      // `readAt` tells the backend which changes this device knew of. `clientUpdatedAt` is only the time of sending.
      const times = { clientUpdatedAt: isoTime(clock.now()), readAt };
      if (addons.length === 0) {
        checkApplied(await api.delete('/sync/addons', { data: times }));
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
      checkApplied(await api.put('/sync/addons', { addons: rows, ...times }));
    },

    async pullAddons(): Promise<PulledAddons> {
      const { data, headers } = await api.get('/sync/addons');
      const { addons, addonsSeededAt, removedDefaultAddonIds, serverTime } = data;
      requireField(Array.isArray(addons), 'a list of add-ons');
      // Backends without `serverTime` send the `date` header. A second is added, since the header is rounded down to
      // whole seconds.
      const answeredAt = parseTime(serverTime) ?? Date.parse(headers.date ?? '') + 1000;
      return {
        addons: addons.map((addon: SyncedAddon) => ({
          ...addon,
          disabledCapabilities: Array.isArray(addon.disabledCapabilities) ? addon.disabledCapabilities : [],
        })),
        addonsSeededAt: typeof addonsSeededAt === 'string' ? addonsSeededAt : null,
        removedDefaultAddonIds: Array.isArray(removedDefaultAddonIds)
          ? removedDefaultAddonIds.filter((id) => typeof id === 'string')
          : null,
        readAt: isoTime(answeredAt || clock.now()),
      };
    },
  };
}

export type AddonListSync = ReturnType<typeof createAddonListSync>;

export const addonListSync = createAddonListSync(apiClient);
