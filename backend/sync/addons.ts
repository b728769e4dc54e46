import { isDeepStrictEqual } from 'node:util';
import { type Clock, isoTime, timeOf } from '../clock';
import type { Profiles } from '../profiles/profiles';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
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
  /** When the account first had a list, so that an empty one later is the user's wish. */
  seededAt: number;
  /** When the list that stands was taken. */
  changedAt: number;
  removedDefaults: string[];
}

/** The add-ons that the app installs by itself, and brings back unless the account says that the user removed them. */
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

    /** The list as a device reads it. With the time of the respond it tells what it knew when it sends its own, as `readAt`. */
    read(accountId: string) {
      const state = states.get(accountId, 'list');
      return {
        addons: list(accountId),
        addonsSeededAt: state ? isoTime(state.seededAt) : null,
        removedDefaultAddonIds: state?.removedDefaults ?? [],
        // Never before the list itself, else nobody could change it once this computer's clock was set back.
        serverTime: isoTime(Math.max(clock.now(), state?.changedAt ?? 0)),
      };
    },

    /** Takes a device's whole list, unless the one that stands is newer than what the device had read. */
    replace(writer: Writer, rows: SentAddon[], readAt: unknown): boolean {
      const { accountId } = writer;
      const now = clock.now();
      const state = states.get(accountId, 'list');
      if (state && (timeOf(readAt) ?? Number.POSITIVE_INFINITY) < state.changedAt) return false;

      const before = addons.of(accountId);
      const after = new Map(rows.map((row, index) => [row.id, { ...row, sortOrder: row.sortOrder ?? index }]));
      const removed = [...before.keys()].filter((id) => !after.has(id));
      const changed = [...after.values()].filter((addon) => !isDeepStrictEqual(before.get(addon.id), addon));
      states.set(accountId, 'list', {
        seededAt: state?.seededAt ?? now,
        // Later than whatever was read before it, in the same moment too.
        changedAt: Math.max(now, state?.changedAt ?? 0) + 1,
        removedDefaults: DEFAULT_ADDONS.filter(
          (id) => !after.has(id) && (removed.includes(id) || state?.removedDefaults.includes(id)),
        ),
      });
      for (const id of removed) {
        addons.delete(accountId, id);
        // Whoever adds it again is asked again.
        for (const profile of profiles.list(accountId)) consents.delete(profile.id, id);
        changes.record(writer, { profileId: null, resource: 'addon', resourceId: id, deleted: true });
        changes.tell(writer, { resource: 'addons', profileId: null, data: { id, deleted: true } });
      }
      for (const addon of changed) {
        addons.set(accountId, addon.id, addon);
        changes.record(writer, { profileId: null, resource: 'addon', resourceId: addon.id });
      }
      const [first, ...more] = changed;
      if (first) changes.tell(writer, { resource: 'addons', profileId: null, data: more.length ? null : first });
      return true;
    },

    consents: (profileId: string) => [...consents.of(profileId).keys()],
    setConsent(profileId: string, addonId: string, consent: boolean) {
      if (consent) consents.set(profileId, addonId, true);
      else consents.delete(profileId, addonId);
    },
  };
}
