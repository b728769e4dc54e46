import { type KeyValueStorage, storage } from './storage';
import { randomDigits } from './values/randomText';

const DEVICE_ID_KEY = 'kinzo.sync.deviceId';

/** Made once and kept for as long as the app's data: the backend tells this device's own changes from others' by it. */
export function getOrCreateSyncDeviceId(store: KeyValueStorage = storage): string {
  const stored = store.getItem(DEVICE_ID_KEY);
  if (stored) return stored;
  const id = `mobile-${randomDigits()}${Date.now().toString(36)}`;
  store.setItem(DEVICE_ID_KEY, id);
  return id;
}
