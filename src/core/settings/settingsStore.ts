import { createStore } from 'zustand/vanilla';
import type { DebouncedPush } from '#/core/requests/debouncedPush';
import { failureWords } from '#/core/requests/requestClient';
import { readAlternates } from '#/core/servers/learnedAddresses';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { serverProfileId } from '#/core/session/guestProfile';
import { normalizeHiddenHomeRows, normalizeHomeRowOrder } from '#/core/settings/values/homeRowOrder';
import {
  applyPulledPhoneSubtitle,
  phoneSubtitleLayout,
  withPhoneSubtitleLayout,
} from '#/core/settings/values/phoneSubtitle';
import {
  resolveSecondarySubtitleLanguage,
  resolveSubtitleAutoSync,
  resolveSubtitlesOffByDefault,
} from '#/core/settings/values/subtitleSettings';
import type { KeyValueStorage } from '#/core/storage';
import type { SettingsSyncEvent } from '#/core/syncBuses';
import type { Unsubscribe } from '#/platform/subscription';
import { loadSettingsForProfile } from './loadSettings';
import { mergeWithDefaults, type ProfileSettings, type StoredSettings } from './profileSettings';
import { type SettingsSync, syncedSettingsFrom } from './settingsSync';
import { settingsKey, UNSENT_GUEST_CHOICES_KEY, unsentSettingsKey } from './storedSettings';
import { resolveShowRatingsOnPosters } from './values/posterRating';
import { type SeasonalSetting, seasonalAfterPull } from './values/seasonalSetting';

export interface SettingsState {
  settings: ProfileSettings;
  /** While values come from the account. */
  isLoading: boolean;
  /** Whether the account has told, in this run, what it holds for the active profile. */
  hydrated: boolean;
  updateSettings(patch: Partial<ProfileSettings>): void;
  /** Takes the account's values, asking for them when none are given. */
  pullSettings(values?: StoredSettings | null): Promise<void>;
}

interface SettingsStoreServices {
  storage: KeyValueStorage;
  sync: SettingsSync;
  debouncedPush: DebouncedPush;
  /** Whether an access token is held. */
  isSignedIn(): boolean;
  subscribeAccessToken(listener: (isHeld: boolean) => void): Unsubscribe;
  subscribeSettingsSync(listener: (event: SettingsSyncEvent) => Promise<void>): Unsubscribe;
  playerHeight(): number;
  setTelemetryDisabled(isDisabled: boolean): void;
  registerSecretBases(addresses: readonly (string | undefined)[]): void;
  setActiveMediaServers(profileId: string | null, entries: readonly MediaServerEntry[]): void;
}

const RETRY_MS = 10_000;

/** The record with the account's values over it. Values of the wrong type leave the device's own in place. */
function mergePulledSettings(
  settings: ProfileSettings,
  pulled: StoredSettings,
  pendingSeasonal: SeasonalSetting | null,
  playerHeight: number,
): ProfileSettings {
  const { streamSortMethod, subtitleAppearance, subtitleLayout, ...rest } = pulled;
  const seasonal = seasonalAfterPull(rest.seasonal ?? settings.seasonal, pendingSeasonal);
  const merged = mergeWithDefaults({
    ...settings,
    ...rest,
    ...(seasonal !== undefined && { seasonal }),
    ...(rest.streamSorting === undefined &&
      (streamSortMethod === 'quality' || streamSortMethod === 'addon') && { streamSorting: streamSortMethod }),
    showRatingsOnPosters: resolveShowRatingsOnPosters(rest.showRatingsOnPosters, settings.showRatingsOnPosters),
    secondarySubtitleLanguage: resolveSecondarySubtitleLanguage(
      rest.secondarySubtitleLanguage,
      settings.secondarySubtitleLanguage,
    ),
    subtitlesOffByDefault: resolveSubtitlesOffByDefault(rest.subtitlesOffByDefault, settings.subtitlesOffByDefault),
    subtitleAutoSync: resolveSubtitleAutoSync(rest.subtitleAutoSync, settings.subtitleAutoSync),
  });
  const look = applyPulledPhoneSubtitle(merged, subtitleAppearance, subtitleLayout);
  if (!look.needsLayoutWrite) return look.settings;
  return withPhoneSubtitleLayout(look.settings, phoneSubtitleLayout(look.settings, playerHeight));
}

/**
 * The choices of the active profile: kept on the device at once, and sent to the account a moment after the last change.
 *
 * A push sends the whole record. So a profile's changes stay here until the account has told what it holds: a fresh
 * device must not overwrite the account with its defaults. An account that does not answer is therefore asked again.
 * A change that is still unsent, as after a closed tab or an outage, outlasts what the account tells and is sent then.
 */
export function createSettingsStore(services: SettingsStoreServices, firstProfileId: string | null) {
  const { storage, sync, debouncedPush, isSignedIn, playerHeight } = services;
  let profileId = firstProfileId;
  /** Grows with every change of the profile: an answer for the one before is dropped. */
  let generation = 0;
  let pulls = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  const hydrated = new Set<string>();
  /** The latest choice about the season that the account has not got yet. */
  let pendingSeasonal: { profileId: string; value: SeasonalSetting } | null = null;
  /** For each profile, the record of its latest push. */
  const due = new Map<string, ProfileSettings>();

  const unsentNames = (id: string) => storage.getJSON<string[]>(unsentSettingsKey(id)) ?? [];
  const isHydrated = () => profileId !== null && hydrated.has(profileId);
  const pendingFor = (id: string) => (pendingSeasonal?.profileId === id ? pendingSeasonal.value : null);

  function applyServers({ mediaServers = [] }: ProfileSettings): void {
    services.registerSecretBases(
      mediaServers.flatMap(({ id, address, awayAddress }) => [address, awayAddress, ...readAlternates(storage, id)]),
    );
    services.setActiveMediaServers(profileId, mediaServers);
  }

  function hold(settings: ProfileSettings, hasNewProfile = false): void {
    const before = store.getState().settings;
    storage.setJSON(settingsKey(profileId), settings);
    store.setState({ settings, hydrated: isHydrated() });
    if (settings.errorReportingEnabled !== before.errorReportingEnabled) {
      services.setTelemetryDisabled(settings.errorReportingEnabled === false);
    }
    if (hasNewProfile || settings.mediaServers !== before.mediaServers) applyServers(settings);
  }

  function schedulePush(settings: ProfileSettings, id: string): void {
    due.set(id, settings);
    const push = async () => {
      await sync.pushSettings(settings, serverProfileId(id));
      storage.removeItem(UNSENT_GUEST_CHOICES_KEY);
      if (due.get(id) === settings) storage.removeItem(unsentSettingsKey(id));
      const pending = pendingFor(id);
      if (pending && pending.id === settings.seasonal?.id && pending.state === settings.seasonal.state) {
        pendingSeasonal = null;
      }
    };
    debouncedPush(push, 'settings', id);
  }

  function updateSettings(patch: Partial<ProfileSettings>): void {
    if (patch.seasonal && profileId) pendingSeasonal = { profileId, value: patch.seasonal };
    const settings: ProfileSettings = {
      ...store.getState().settings,
      ...patch,
      ...('homeRowOrder' in patch && { homeRowOrder: normalizeHomeRowOrder(patch.homeRowOrder) }),
      ...('hiddenHomeRows' in patch && { hiddenHomeRows: normalizeHiddenHomeRows(patch.hiddenHomeRows) }),
    };
    if (profileId && isSignedIn() && isHydrated()) {
      storage.setJSON(unsentSettingsKey(profileId), [...new Set([...unsentNames(profileId), ...Object.keys(patch)])]);
      schedulePush(settings, profileId);
    }
    hold(settings);
  }

  async function pullSettings(given?: StoredSettings | null): Promise<void> {
    const id = serverProfileId(profileId);
    if (!id || !isSignedIn()) return;
    const own = generation;
    pulls += 1;
    store.setState({ isLoading: true });
    try {
      const values = given ?? (await sync.pullSettings(id));
      if (own !== generation) return;
      const unsent = unsentNames(id);
      hydrated.add(id);
      const { settings } = store.getState();
      const merged = values ? mergePulledSettings(settings, values, pendingFor(id), playerHeight()) : settings;
      const kept = Object.fromEntries(Object.entries(settings).filter(([name]) => unsent.includes(name)));
      hold(unsent.length > 0 ? { ...merged, ...kept } : merged);
      // Kept here alone, a former guest's choices would give way to the defaults of the next device that sends any.
      if (values) storage.removeItem(UNSENT_GUEST_CHOICES_KEY);
      if (unsent.length > 0 || storage.getItem(UNSENT_GUEST_CHOICES_KEY)) schedulePush(store.getState().settings, id);
    } catch (error) {
      console.warn('[Settings] Pull failed:', failureWords(error));
      clearTimeout(retry);
      retry = setTimeout(() => {
        if (own === generation && !isHydrated()) void pullSettings();
      }, RETRY_MS);
    } finally {
      pulls -= 1;
      store.setState({ isLoading: pulls > 0 });
    }
  }

  const store = createStore<SettingsState>(() => ({
    settings: loadSettingsForProfile(profileId, storage),
    isLoading: false,
    hydrated: false,
    updateSettings,
    pullSettings,
  }));

  function setProfile(next: string | null): void {
    if (next === profileId) return;
    profileId = next;
    generation += 1;
    if (next === null) hydrated.clear();
    hold(loadSettingsForProfile(next, storage), true);
    void pullSettings();
  }

  /** Follows the account until the answer is called. */
  function connect(): Unsubscribe {
    const { settings } = store.getState();
    services.setTelemetryDisabled(settings.errorReportingEnabled === false);
    hold(settings, true);
    void pullSettings();
    const ends = [
      services.subscribeAccessToken((isHeld) => {
        if (isHeld) void pullSettings();
      }),
      services.subscribeSettingsSync(({ values }) => {
        // A message may name no value at all. That says nothing about what the account holds.
        const synced = syncedSettingsFrom(values);
        return pullSettings(synced && Object.keys(synced).length > 0 ? synced : null);
      }),
    ];
    return () => {
      clearTimeout(retry);
      for (const end of ends) end();
    };
  }

  return { store, setProfile, connect };
}
