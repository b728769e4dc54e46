import { isDeepStrictEqual } from 'node:util';
import { type Clock, isoTime, parseTime } from '../clock';
import type { Profiles } from '../profiles/profiles';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from './changes';
import type { SentAddon } from './syncBodies';

interface Addon {
  id: string;
  manifestUrl: string;
  manifest: unknown;
  enabled: boolean;
  sortOrder: number;
  disabledCapabilities: unknown[];
}

interface ListState {
  /** When the account first got a list. From then on, an empty list means that the user removed all add-ons. */
  seededAt: number;
  changedAt: number;
  removedDefaults: string[];
}

/** Add-ons that the app installs by itself, and reinstalls unless the user removed them. */
const DEFAULT_ADDONS = ['com.linvo.cinemeta', 'org.stremio.opensubtitlesv3'];

export type Addons = ReturnType<typeof createAddons>;

export function createAddons(store: Store, clock: Clock, changes: Changes, profiles: Profiles) {
  const addons = store.table<Addon>('addons');
  const states = store.table<ListState>('addonList');
  const consents = store.table<true>('trackingConsents');
  const list = (accountId: string) => [...addons.of(accountId).values()].sort((a, b) => a.sortOrder - b.sortOrder);

  return {
    list,
    get: (accountId: string, id: string) => addons.get(accountId, id) ?? null,

    /** Devices send `serverTime` back as `readAt`, so that `replace` can reject changes to an outdated list. */
    read(accountId: string) {
      const state = states.get(accountId, 'list');
      return {
        addons: list(accountId),
        addonsSeededAt: state ? isoTime(state.seededAt) : null,
        removedDefaultAddonIds: state?.removedDefaults ?? [],
        // At least `changedAt`. Otherwise `replace` would reject every list after the backend's clock was set back.
        serverTime: isoTime(Math.max(clock.now(), state?.changedAt ?? 0)),
      };
    },

    /** Replaces the whole list, unless it changed after the device read it. Returns whether it was replaced. */
    replace(origin: ChangeOrigin, rows: SentAddon[], readAt: unknown): boolean {
      const { accountId } = origin;
      const now = clock.now();
      const state = states.get(accountId, 'list');
      if (state && (parseTime(readAt) ?? Number.POSITIVE_INFINITY) < state.changedAt) return false;

      const before = addons.of(accountId);
      const after = new Map(rows.map((row, index) => [row.id, { ...row, sortOrder: row.sortOrder ?? index }]));
      const removed = [...before.keys()].filter((id) => !after.has(id));
      const changed = [...after.values()].filter((addon) => !isDeepStrictEqual(before.get(addon.id), addon));
      states.set(accountId, 'list', {
        seededAt: state?.seededAt ?? now,
        // Later than every `serverTime` sent so far, even in the same millisecond.
        changedAt: Math.max(now, state?.changedAt ?? 0) + 1,
        removedDefaults: DEFAULT_ADDONS.filter(
          (id) => !after.has(id) && (removed.includes(id) || state?.removedDefaults.includes(id)),
        ),
      });
      for (const id of removed) {
        addons.delete(accountId, id);
        // Installing the add-on again asks for consent again.
        for (const profile of profiles.list(accountId)) consents.delete(profile.id, id);
        changes.record(origin, { profileId: null, resource: 'addon', resourceId: id, deleted: true });
      }
      for (const addon of changed) {
        addons.set(accountId, addon.id, addon);
        changes.record(origin, { profileId: null, resource: 'addon', resourceId: addon.id });
      }
      if (removed.length + changed.length > 0) {
        changes.emit(origin, { resource: 'addons', profileId: null, data: null });
      }
      return true;
    },

    consents: (profileId: string) => [...consents.of(profileId).keys()],
    setConsent(profileId: string, addonId: string, consent: boolean) {
      if (consent) consents.set(profileId, addonId, true);
      else consents.delete(profileId, addonId);
    },
  };
}
