import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { phoneSubtitleWire } from '#/core/settings/values/phoneSubtitle';
import { landscapePlayerHeightDp } from '#/core/settings/values/playerHeight';
import { isSynced, type ProfileSettings, type StoredSettings } from './profileSettings';

/** Without what each device decides for itself. Null when no values are given. */
export function syncedSettingsFrom(values: unknown): StoredSettings | null {
  if (typeof values !== 'object' || values === null || Array.isArray(values)) return null;
  return Object.fromEntries(Object.entries(values).filter(([name]) => isSynced(name)));
}

/** A profile's settings as the account keeps them. Failures are the caller's. */
export function createSettingsSync(api: ApiClient, playerHeight = landscapePlayerHeightDp) {
  return {
    /** The whole record, with the names of what was changed here: the rest may be older than what the account has by now. */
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
