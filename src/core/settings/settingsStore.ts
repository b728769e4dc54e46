import { createStore } from 'zustand/vanilla';
import { isRefusal } from '#/core/requests/apiFailure';
import { type BackendTaskServices, createBackendTask } from '#/core/requests/backendTask';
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
import { changedNames, isSynced, mergeSettings, type ProfileSettings, type StoredSettings } from './profileSettings';
import { type SettingsSync, syncedSettingsFrom } from './settingsSync';
import { accountServersKey, createUnsentSettings, settingsKey } from './storedSettings';
import { applyPulledPhoneSubtitle, phoneSubtitleLayout, withPhoneSubtitleLayout } from './values/phoneSubtitle';

export interface SettingsState {
  settings: ProfileSettings;
  /** Whether the active profile's settings have been received from the backend in this run. */
  hydrated: boolean;
  updateSettings(patch: Partial<ProfileSettings>): void;
  /** Stores a change that isn't the user's own choice. It isn't sent, so that it can't replace one. */
  updateHere(patch: Partial<ProfileSettings>): void;
}

interface SettingsStoreServices extends BackendTaskServices {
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

/** Merges the backend's values into the settings. Subtitle styles are sent in a format of their own. */
function withAccountValues(settings: ProfileSettings, pulled: StoredSettings, playerHeight: number): ProfileSettings {
  const { subtitleAppearance, subtitleLayout, ...values } = pulled;
  const look = applyPulledPhoneSubtitle(mergeSettings(settings, values), subtitleAppearance, subtitleLayout);
  if (!look.needsLayoutWrite) return look.settings;
  return withPhoneSubtitleLayout(look.settings, phoneSubtitleLayout(look.settings, playerHeight));
}

/**
 * Settings of the active profile. Changes are stored at once, and sent after a debounce.
 *
 * A sync reads the backend's settings first, then merges the unsent local changes into them. Unsent changes thus
 * survive every update from the backend.
 */
export function createSettingsStore(services: SettingsStoreServices, firstProfileId: string | null) {
  const { storage, sync, currentSession, playerHeight } = services;
  const unsent = createUnsentSettings(storage);
  let profileId = firstProfileId;
  const hydrated = new Set<string>();
  /** The latest push of each profile. */
  const pushes = new Map<string, Promise<void>>();
  /** Number of updates received from the sync engine. */
  let receivedCount = 0;
  let pushedAt = Number.NEGATIVE_INFINITY;
  let profileChanges = 0;

  function applyServers({ mediaServers = [] }: ProfileSettings): void {
    services.registerSecretBases(
      mediaServers.flatMap(({ id, address, awayAddress }) => [address, awayAddress, ...readAlternates(storage, id)]),
    );
    services.setActiveMediaServers(profileId, mediaServers);
  }

  function setSettings(settings: ProfileSettings, hasNewProfile = false): void {
    const before = store.getState().settings;
    storage.setJSON(settingsKey(profileId), settings);
    store.setState({ settings, hydrated: profileId !== null && hydrated.has(profileId) });
    if (settings.errorReportingEnabled !== before.errorReportingEnabled) {
      services.setTelemetryDisabled(settings.errorReportingEnabled === false);
    }
    if (hasNewProfile || settings.mediaServers !== before.mediaServers) applyServers(settings);
  }

  const settingsOf = (id: string) =>
    id === profileId ? store.getState().settings : loadSettingsForProfile(id, storage);

  /** Merges servers that were linked, changed or unlinked here into the backend's current list. */
  function joinServers(id: string, own: ProfileSettings['mediaServers'], received: unknown) {
    const known = sanitizeMediaServerEntries(storage.getJSON(accountServersKey(id)));
    const account = sanitizeMediaServerEntries(received);
    storage.setJSON(accountServersKey(id), account);
    return joinMediaServers(known, own ?? [], account);
  }

  function applyReceived(id: string, values: StoredSettings | null): ProfileSettings {
    hydrated.add(id);
    const settings = settingsOf(id);
    const kept = Object.fromEntries(Object.entries(settings).filter(([name]) => unsent.of(id).includes(name)));
    if (values?.mediaServers) {
      const joined = joinServers(id, settings.mediaServers, values.mediaServers);
      if (kept.mediaServers) kept.mediaServers = joined;
    }
    const merged = values ? { ...withAccountValues(settings, values, playerHeight()), ...kept } : settings;
    if (id === profileId) setSettings(merged);
    else storage.setJSON(settingsKey(id), merged);
    return merged;
  }

  async function syncProfile(id: string): Promise<void> {
    const [session, changes] = [currentSession(), profileChanges];
    // After a change of profile, this run stops and another one does the rest.
    const isCurrent = () => session === currentSession() && changes === profileChanges;
    const hasUnsent = unsent.of(id).length > 0;
    // Waits for the previous push, which could otherwise arrive after this one and undo it.
    if (hasUnsent) await pushes.get(id);
    if (!isCurrent()) return;
    const received = receivedCount;
    const values = await sync.pullSettings(id);
    if (!isCurrent()) return;
    // Starts again if an update was received meanwhile, since the response may be older.
    if (received !== receivedCount) return syncProfile(id);
    const sent = applyReceived(id, values);
    // If nothing was unsent when this run began, nothing is sent. Changes made since then wait for the next run, which
    // first reads the backend's settings again.
    if (!hasUnsent) return;
    const push = sync.pushSettings(sent, id, unsent.of(id));
    pushes.set(
      id,
      push.catch(() => {}),
    );
    await push;
    pushedAt = services.clock.now();
    if (!isCurrent()) return;
    if (sent.mediaServers) storage.setJSON(accountServersKey(id), sent.mediaServers);
    const changedSince = changedNames({ ...settingsOf(id) }, { ...sent });
    unsent.keep(id, (name) => changedSince.includes(name));
    // Reads the settings again if an update arrived during the push, since its values may be newer than those sent.
    if (received !== receivedCount) await syncProfile(id);
  }

  const task = createBackendTask(services, {
    name: 'Settings',
    unsent: { name: 'settings', isThere: () => unsent.profiles().length > 0 },
    async work() {
      const changes = profileChanges;
      const activeId = serverProfileId(profileId);
      if (activeId) await syncProfile(activeId);
      for (const id of unsent.profiles()) {
        // After a change of profile, another run does this. Two at once would undo each other's changes.
        if (changes !== profileChanges) return;
        if (id !== activeId) {
          await syncProfile(id).catch((error) => {
            // A refusal for one profile doesn't hold up the others.
            if (!isRefusal(error)) throw error;
            const { response } = error as RequestFailure;
            if (isProfileNotFound(response?.status, response?.data)) unsent.keep(id, () => false);
          });
        }
      }
    },
  });

  const updateHere = (patch: Partial<ProfileSettings>) => setSettings(mergeSettings(store.getState().settings, patch));

  function updateSettings(patch: Partial<ProfileSettings>): void {
    const id = serverProfileId(profileId);
    const names = Object.keys(patch).filter(isSynced);
    if (id && names.length > 0) {
      unsent.add(id, names);
      task.runSoon();
    }
    updateHere(patch);
  }

  const store = createStore<SettingsState>(() => ({
    settings: loadSettingsForProfile(profileId, storage),
    hydrated: false,
    updateSettings,
    updateHere,
  }));

  function setProfile(next: string | null): void {
    if (next === profileId) return;
    profileId = next;
    profileChanges += 1;
    if (next === null) hydrated.clear();
    setSettings(loadSettingsForProfile(next, storage), true);
    // Ignores responses for the previous profile.
    task.reset();
    if (next) void task.run();
  }

  function connect(): Unsubscribe {
    const { settings } = store.getState();
    services.setTelemetryDisabled(settings.errorReportingEnabled === false);
    setSettings(settings, true);
    if (profileId) void task.run();
    const ends = [
      task.connect(),
      services.subscribeSettingsSync(async ({ values, askedAt }) => {
        const id = serverProfileId(profileId);
        if (!id) return;
        // An update without values says nothing about the stored settings, and one from before the latest push is
        // outdated. Both cause a sync instead.
        const synced = syncedSettingsFrom(values);
        if (synced && Object.keys(synced).length > 0 && askedAt > pushedAt) {
          receivedCount += 1;
          applyReceived(id, synced);
        } else await task.run();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }

  return { store, setProfile, connect };
}
