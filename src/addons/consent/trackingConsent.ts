import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import { asRecord, textsIn } from '#/core/values/records';

const TIMEOUT_MS = 10_000;

/** The active profile's consents, stored in the backend by `addonSyncId`. */
function createTrackingConsent(api: ApiClient) {
  return {
    async fetchTrackingConsents(): Promise<Set<string>> {
      const { data } = await api.get('/sync/addons/tracking-consent', { timeout: TIMEOUT_MS });
      const { addonIds } = asRecord(data.data);
      requireField(Array.isArray(addonIds), 'a list of consents');
      return new Set(textsIn(addonIds));
    },
    async setTrackingConsent(syncId: string, consent: boolean): Promise<void> {
      const path = `/sync/addons/tracking-consent/${encodeURIComponent(syncId)}`;
      await api.put(path, { consent }, { timeout: TIMEOUT_MS });
    },
  };
}

export type TrackingConsentService = ReturnType<typeof createTrackingConsent>;

export const trackingConsent = createTrackingConsent(apiClient);
