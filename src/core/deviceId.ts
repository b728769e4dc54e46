import { type KeyValueStorage, storage } from './storage';
import { randomBase36 } from './values/randomText';

const DEVICE_ID_KEY = 'kinzo.sync.deviceId';

/** Created once and kept with the app's data. The backend uses it to tell this device's changes from others. */
export function getOrCreateSyncDeviceId(store: KeyValueStorage = storage): string {
  const stored = store.getItem(DEVICE_ID_KEY);
  if (stored) return stored;
  const id = `mobile-${randomBase36()}${Date.now().toString(36)}`;
  store.setItem(DEVICE_ID_KEY, id);
  return id;
}
