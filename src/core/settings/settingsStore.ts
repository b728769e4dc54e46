import { createStore } from 'zustand/vanilla';
import { type AccountTaskServices, createAccountTask } from '#/core/requests/accountTask';
import { isRefusal } from '#/core/requests/apiFailure';
import { isProfileNotFound } from '#/core/requests/profileGone';
import type { RequestFailure } from '#/core/requests/requestClient';
import { readAlternates } from '#/core/servers/learnedAddresses';
import { joinMediaServers, sanitizeMediaServerEntries } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { serverProfileId } from '#/core/session/guestProfile';
import type { KeyValueStorage } from '#/core/storage';
import type { SettingsSyncEvent } from '#/core/syncBuses';
import type { Unsubscribe } from '#/platform/subscription';
import { loadSettingsForProfile } from './loadSettings';
import { changedNames, isSynced, type ProfileSettings, type StoredSettings, withValues } from './profileSettings';
import { type SettingsSync, syncedSettingsFrom } from './settingsSync';
import { accountServersKey, createUnsentNames, settingsKey } from './storedSettings';
import { applyPulledPhoneSubtitle, phoneSubtitleLayout, withPhoneSubtitleLayout } from './values/phoneSubtitle';

export interface SettingsState {
  settings: ProfileSettings;
  /** Whether the account has told, in this run, what it holds for the active profile. */
  hydrated: boolean;
  updateSettings(patch: Partial<ProfileSettings>): void;
}

interface SettingsStoreServices extends AccountTaskServices {
  storage: KeyValueStorage;
  sync: SettingsSync;
  /** Changes with each sign-in and sign-out. */
  currentSession(): number;
  subscribeSettingsSync(listener: (event: SettingsSyncEvent) => Promise<void>): Unsubscribe;
  playerHeight(): number;
  setTelemetryDisabled(isDisabled: boolean): void;
  registerSecretBases(addresses: readonly (string | undefined)[]): void;
  setActiveMediaServers(profileId: string | null, entries: readonly MediaServerEntry[]): void;
}

/** The record with the account's values in it. The look of subtitles travels in a form of its own. */
function withAccountValues(settings: ProfileSettings, pulled: StoredSettings, playerHeight: number): ProfileSettings {
  const { subtitleAppearance, subtitleLayout, ...values } = pulled;
  const look = applyPulledPhoneSubtitle(withValues(settings, values), subtitleAppearance, subtitleLayout);
  if (!look.needsLayoutWrite) return look.settings;
  return withPhoneSubtitleLayout(look.settings, phoneSubtitleLayout(look.settings, playerHeight));
}

/**
 * The choices of the active profile: kept on the device at once, and sent to the account a moment after the last change.
 *
 * The account's record is read first, and what was changed here, and has not reached it, is put into that. Such a change
 * outlasts whatever the account tells meanwhile, however long it takes to arrive.
 */
export function createSettingsStore(services: SettingsStoreServices, firstProfileId: string | null) {
  const { storage, sync, currentSession, playerHeight } = services;
  const unsent = createUnsentNames(storage);
  let profileId = firstProfileId;
  const hydrated = new Set<string>();
  /** The last one of each profile. */
  const pushes = new Map<string, Promise<void>>();
  /** How often the account has told its values of its own accord. */
  let receivedCount = 0;
  /** When the account last took something from here. */
  let takenAt = Number.NEGATIVE_INFINITY;
  /** How often another profile was shown. */
  let timesLoaded = 0;

  function applyServers({ mediaServers = [] }: ProfileSettings): void {
    services.registerSecretBases(
      mediaServers.flatMap(({ id, address, awayAddress }) => [address, awayAddress, ...readAlternates(storage, id)]),
    );
    services.setActiveMediaServers(profileId, mediaServers);
  }

  function hold(settings: ProfileSettings, hasNewProfile = false): void {
    const before = store.getState().settings;
    storage.setJSON(settingsKey(profileId), settings);
    store.setState({ settings, hydrated: profileId !== null && hydrated.has(profileId) });
    if (settings.errorReportingEnabled !== before.errorReportingEnabled) {
      services.setTelemetryDisabled(settings.errorReportingEnabled === false);
    }
    if (hasNewProfile || settings.mediaServers !== before.mediaServers) applyServers(settings);
  }

  const recordOf = (id: string) => (id === profileId ? store.getState().settings : loadSettingsForProfile(id, storage));

  /** What was linked, changed or unlinked here is put into the account's list as it is now. */
  function joinServers(id: string, own: ProfileSettings['mediaServers'], received: unknown) {
    const known = sanitizeMediaServerEntries(storage.getJSON(accountServersKey(id)));
    const account = sanitizeMediaServerEntries(received);
    storage.setJSON(accountServersKey(id), account);
    return joinMediaServers(known, own ?? [], account);
  }

  function take(id: string, values: StoredSettings | null): ProfileSettings {
    hydrated.add(id);
    const settings = recordOf(id);
    const kept = Object.fromEntries(Object.entries(settings).filter(([name]) => unsent.of(id).includes(name)));
    if (values?.mediaServers) {
      const joined = joinServers(id, settings.mediaServers, values.mediaServers);
      if (kept.mediaServers) kept.mediaServers = joined;
    }
    const merged = values ? { ...withAccountValues(settings, values, playerHeight()), ...kept } : settings;
    if (id === profileId) hold(merged);
    else storage.setJSON(settingsKey(id), merged);
    return merged;
  }

  async function bringTogether(id: string): Promise<void> {
    const [session, loads] = [currentSession(), timesLoaded];
    // Since another profile was shown, a run of its own sees to what this one left.
    const isCurrent = () => session === currentSession() && loads === timesLoaded;
    const hasUnsent = unsent.of(id).length > 0;
    // One that arrived late would undo what was sent after it.
    if (hasUnsent) await pushes.get(id);
    if (!isCurrent()) return;
    const received = receivedCount;
    const values = await sync.pullSettings(id);
    if (!isCurrent()) return;
    // The answer may be older than what the account told meanwhile.
    if (received !== receivedCount) return bringTogether(id);
    const sent = take(id, values);
    // What was changed meanwhile is for the next run: by now another device may have changed the record that was read.
    if (!hasUnsent) return;
    const push = sync.pushSettings(sent, id, unsent.of(id));
    pushes.set(
      id,
      push.catch(() => {}),
    );
    await push;
    takenAt = services.clock.now();
    if (!isCurrent()) return;
    if (sent.mediaServers) storage.setJSON(accountServersKey(id), sent.mediaServers);
    const changedSince = changedNames({ ...recordOf(id) }, { ...sent });
    unsent.keep(id, (name) => changedSince.includes(name));
    // While a setting was being sent, another device's value for it was passed over. That may be the later one, so the
    // account is asked once more.
    if (received !== receivedCount) await bringTogether(id);
  }

  const task = createAccountTask(services, {
    name: 'Settings',
    unsent: { name: 'settings', isThere: () => unsent.profiles().length > 0 },
    async work() {
      const loads = timesLoaded;
      const activeId = serverProfileId(profileId);
      if (activeId) await bringTogether(activeId);
      for (const id of unsent.profiles()) {
        // The run of the profile that is shown by now does this, and two at a time would undo each other's.
        if (loads !== timesLoaded) return;
        if (id !== activeId) {
          await bringTogether(id).catch((error) => {
            // The others do not wait for one that is refused.
            if (!isRefusal(error)) throw error;
            const { response } = error as RequestFailure;
            if (isProfileNotFound(response?.status, response?.data)) unsent.keep(id, () => false);
          });
        }
      }
    },
  });

  function updateSettings(patch: Partial<ProfileSettings>): void {
    const id = serverProfileId(profileId);
    const names = Object.keys(patch).filter(isSynced);
    if (id && names.length > 0) {
      unsent.add(id, names);
      task.runSoon();
    }
    hold(withValues(store.getState().settings, patch));
  }

  const store = createStore<SettingsState>(() => ({
    settings: loadSettingsForProfile(profileId, storage),
    hydrated: false,
    updateSettings,
  }));

  function setProfile(next: string | null): void {
    if (next === profileId) return;
    profileId = next;
    timesLoaded += 1;
    if (next === null) hydrated.clear();
    hold(loadSettingsForProfile(next, storage), true);
    // Nobody waits for what is asked for the profile before.
    task.reset();
    if (next) void task.run();
  }

  /** Follows the account until the answer is called. */
  function connect(): Unsubscribe {
    const { settings } = store.getState();
    services.setTelemetryDisabled(settings.errorReportingEnabled === false);
    hold(settings, true);
    if (profileId) void task.run();
    const ends = [
      task.connect(),
      services.subscribeSettingsSync(async ({ values, askedAt }) => {
        const id = serverProfileId(profileId);
        if (!id) return;
        // A message may name no value at all. That says nothing about what the account holds, and neither do values from
        // before it took the last change.
        const synced = syncedSettingsFrom(values);
        if (synced && Object.keys(synced).length > 0 && askedAt > takenAt) {
          receivedCount += 1;
          take(id, synced);
        } else await task.run();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }

  return { store, setProfile, connect };
}
