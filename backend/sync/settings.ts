import { isDeepStrictEqual } from 'node:util';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';

export type Settings = ReturnType<typeof createSettings>;

/** Each profile's settings, kept as the app sent them: what they mean is the app's matter. */
export function createSettings(store: Store, changes: Changes) {
  const settings = store.table<Record<string, unknown>>('settings');
  const get = (profileId: string) => settings.get(profileId, 'values') ?? null;

  return {
    get,
    set(writer: Writer, profileId: string, values: Record<string, unknown>) {
      if (isDeepStrictEqual(get(profileId), values)) return;
      settings.set(profileId, 'values', values);
      changes.record(writer, { profileId, resource: 'settings', resourceId: profileId });
      changes.tell(writer, { resource: 'settings', profileId, data: { values } });
    },
  };
}
