import type { BackendTaskServices } from '#/core/requests/backendTask';
import type { AuthState } from '#/core/session/authStore';
import type { SettingsState } from '#/core/settings/settingsStore';
import type { AddonSyncEvent } from '#/core/syncBuses';
import type { Unsubscribe } from '#/platform/subscription';
import type { AddonService } from '../addonService';
import type { AddonManifest, AddonStream, InstalledAddon } from '../addonTypes';
import type { AddonInstallOutcome } from '../links/addonSummaries';
import type { AddonListSync } from './addonListSync';

type QueryAllStreams = AddonService['queryAllStreams'];
type QueryArguments = Parameters<QueryAllStreams> extends [unknown, ...infer Rest] ? Rest : never;

export interface AddonsState {
  /** In the user's order. Includes add-ons that are switched off. */
  addons: InstalledAddon[];
  /** `addons`, with `enabled: false` for those that the active profile switched off. */
  activeAddons: InstalledAddon[];
  isLoading: boolean;
  /** The last sync with the account failed. It is being retried. */
  pullFailed: boolean;
  listSource: 'cached' | 'account' | 'guest_default';
  /** Throws `AccountChangedError` if the account changed during the request. */
  fetchManifest(manifestUrl: string): Promise<AddonManifest>;
  installAddon(manifestUrl: string, manifest?: AddonManifest): Promise<InstalledAddon>;
  installAddonWithOutcome(manifestUrl: string): Promise<AddonInstallOutcome>;
  /** Returns undefined if the add-on isn't installed any more. */
  updateAddon(manifestUrl: string): Promise<AddonInstallOutcome | undefined>;
  removeAddon(id: string): void;
  toggleAddon(id: string, isOn: boolean): void;
  toggleAddonCapability(id: string, capability: string): void;
  /** Takes every id, in the new order. */
  reorderAddons(ids: readonly string[]): void;
  restoreDefaults(): Promise<void>;
  queryAllStreams(...query: QueryArguments): Promise<AddonStream[]>;
  /** Syncs the list with the account. Returns whether that succeeded. */
  pullAddons(): Promise<boolean>;
}

interface Watched<State> {
  getState(): State;
  subscribe(listener: () => void): Unsubscribe;
}

export interface AddonStoreServices extends BackendTaskServices {
  service: AddonService;
  sync: AddonListSync;
  account: Watched<Pick<AuthState, 'user' | 'isGuest'>>;
  settings: Watched<Pick<SettingsState, 'settings'>>;
  subscribeAddonSync(listener: (event: AddonSyncEvent) => void | Promise<void>): Unsubscribe;
}

/** Parts of the add-on store that its modules share. */
export interface AddonStoreInternals extends Pick<AddonsState, 'fetchManifest'> {
  accountId(): string | null;
  /** Returns a function that tells whether the account is still the same. For code with an `await`. */
  watchAccount(): () => boolean;
  /** Updates the store's state from the stored list. */
  show(more?: Partial<AddonsState>): void;
}

/** The user signed in or out during a request. */
export class AccountChangedError extends Error {
  override name = 'AccountChangedError';
}
