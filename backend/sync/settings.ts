import { isDeepStrictEqual } from 'node:util';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from './changes';
import type { SettingsPush } from './syncBodies';

export type Settings = ReturnType<typeof createSettings>;

/** Each profile's settings, stored as the app sends them. */
export function createSettings(store: Store, changes: Changes) {
  const settings = store.table<Record<string, unknown>>('settings');
  const get = (profileId: string) => settings.get(profileId, 'values') ?? null;

  return {
    get,
    /** Without `changed`, replaces all settings. */
    push(origin: ChangeOrigin, profileId: string, { settings: sent, changed }: Omit<SettingsPush, 'profileId'>) {
      const before = get(profileId);
      const named = Object.entries(sent).filter(([name]) => changed?.includes(name));
      const values = before && changed ? { ...before, ...Object.fromEntries(named) } : sent;
      if (isDeepStrictEqual(before, values)) return;
      settings.set(profileId, 'values', values);
      changes.record(origin, { profileId, resource: 'settings', resourceId: profileId });
      changes.emit(origin, { resource: 'settings', profileId, data: null });
    },
  };
}
