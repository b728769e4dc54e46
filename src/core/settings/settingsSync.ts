import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { phoneSubtitleWire } from '#/core/settings/values/phoneSubtitle';
import { landscapePlayerHeightDp } from '#/core/settings/values/playerHeight';
import { isRecord } from '#/core/values/records';
import { isSynced, type ProfileSettings, type StoredSettings } from './profileSettings';

/** Leaves out settings that stay on the device. Returns null if `values` is no object. */
export function syncedSettingsFrom(values: unknown): StoredSettings | null {
  if (!isRecord(values)) return null;
  return Object.fromEntries(Object.entries(values).filter(([name]) => isSynced(name)));
}

/** Loads and saves a profile's settings on the backend. */
export function createSettingsSync(api: ApiClient, playerHeight = landscapePlayerHeightDp) {
  return {
    /** Sends all settings, with the names of the changed ones. The others may be older than the backend's. */
    async pushSettings(settings: ProfileSettings, profileId: string, changed: readonly string[]): Promise<void> {
      const wire = { ...settings, ...phoneSubtitleWire(settings, playerHeight()) };
      await api.post('/sync/settings', { settings: syncedSettingsFrom(wire), changed, profileId });
    },

    async pullSettings(profileId: string | null): Promise<StoredSettings | null> {
      if (!profileId) return null;
      const { data } = (await api.get<{ settings?: unknown }>('/sync/settings', { params: { profileId } })).data;
      return syncedSettingsFrom(data?.settings);
    },
  };
}

export type SettingsSync = ReturnType<typeof createSettingsSync>;

export const { pushSettings, pullSettings } = createSettingsSync(apiClient);
