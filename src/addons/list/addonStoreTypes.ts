import type { AccountTaskServices } from '#/core/requests/accountTask';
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
  /** In the user's order, with the account's switches. */
  addons: InstalledAddon[];
  /** The same list with what the active profile switched off. */
  activeAddons: InstalledAddon[];
  isLoading: boolean;
  /** This list and the account's could not be brought together. It is being tried again. */
  pullFailed: boolean;
  listSource: 'cached' | 'account' | 'guest_default';
  installAddon(manifestUrl: string, manifest?: AddonManifest): Promise<InstalledAddon>;
  installAddonWithOutcome(manifestUrl: string): Promise<AddonInstallOutcome>;
  /** The same for an add-on of the list. Nothing comes of it when the user removed that one meanwhile. */
  updateAddon(manifestUrl: string): Promise<AddonInstallOutcome | undefined>;
  removeAddon(id: string): void;
  toggleAddon(id: string, isOn: boolean): void;
  toggleAddonCapability(id: string, capability: string): void;
  /** Takes every id, in the new order. */
  reorderAddons(ids: readonly string[]): void;
  restoreDefaults(): Promise<void>;
  queryAllStreams(...query: QueryArguments): Promise<AddonStream[]>;
  /** Brings this list and the account's together. Whether that succeeded. */
  pullAddons(): Promise<boolean>;
}

interface Watched<State> {
  getState(): State;
  subscribe(listener: () => void): Unsubscribe;
}

export interface AddonStoreServices extends AccountTaskServices {
  service: AddonService;
  sync: AddonListSync;
  account: Watched<Pick<AuthState, 'user' | 'isGuest'>>;
  settings: Watched<Pick<SettingsState, 'settings'>>;
  subscribeAddonSync(listener: (event: AddonSyncEvent) => void | Promise<void>): Unsubscribe;
}

/** What the store's operations share: whose list it is, and how it gets on the screen. */
export interface ShownList {
  accountId(): string | null;
  /** Call it before a wait. Its answer tells afterwards whether the account is still the same. */
  watchAccount(): () => boolean;
  /** Shows the list as it is stored. */
  show(more?: Partial<AddonsState>): void;
  /** Fails with an `AccountChangedError` when the account changed meanwhile. */
  fetchManifest(manifestUrl: string): Promise<AddonManifest>;
}

/** The user signed out or in while something was fetched for them. */
export class AccountChangedError extends Error {
  override name = 'AccountChangedError';
}
