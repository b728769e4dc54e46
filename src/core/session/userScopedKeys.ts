import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import { settingsKey } from '#/core/settings/storedSettings';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { GUEST_PROFILE_ID } from './guestProfile';

export const ACTIVE_IS_KID_KEY = 'activeProfileIsKid';
export const HAS_NO_PIN_KEY = 'hasNoParentalPin';
/** Storage key of the user whose unsent changes wait for the next sign-in. */
const WAITING_FOR_KEY = 'unsentChangesOf';

/** Keys of the signed-in user's data. All others stay on the device, such as caches and the language. */
const FIXED_KEYS = [
  'activeProfileId',
  ACTIVE_IS_KID_KEY,
  'profiles',
  HAS_NO_PIN_KEY,
  'library',
  'history',
  'settings',
  'addons',
  'installedAddons',
  'addonsListUpdatedAt',
  'addonsListUnsent',
  WAITING_FOR_KEY,
  'kinzo.sync.lastSyncAt',
  'kinzo.sync.datedAhead',
];

const PREFIXES = [
  'library_',
  'history_',
  'watched_index_',
  'last_seen_',
  'series_marks_',
  'cw_dismissals_',
  'link_cache_',
  'settings_',
  'pending_history_',
  'pending_library_dirty_',
  'pending_library_deletes_',
  'pending_simkl_writes_',
  'lastSync_',
  'kinzo.sync.lastSyncAt.',
  'kinzo.sync.revisionCursor.',
  'kinzo.library.lastSyncAt.',
  'kinzo.sync.deltaReady.',
  'settings_migration_auto_engine_v3_',
  'calendar_hidden_',
  'media_server_watch_queue_v1_',
  'media_server_alternates_v1_',
  'media_server_rejected_v1_',
  'simkl.libraryCache.',
  'pindle.libraryCache.',
];

/** Key prefixes of changes that the backend doesn't have yet. */
const UNSENT = ['addonsListUnsent', 'settings_unsent_', 'pending_history_', 'pending_library_'];

/** Key prefixes of each profile's sync position. */
const PROGRESS = ['kinzo.sync.revisionCursor.', 'kinzo.sync.deltaReady.'];

const startsWithAny = (prefixes: readonly string[]) => (key: string) =>
  prefixes.some((prefix) => key.startsWith(prefix));

const isUserScoped = (key: string) => FIXED_KEYS.includes(key) || startsWithAny(PREFIXES)(key);

/** A profile's keys end with its id. Long lists are stored in parts, which add a slash and a number. */
const isOfProfile = (key: string, profileId: string) =>
  isUserScoped(key) && key.replace(/\/.*/, '').endsWith(profileId);

/** A guest's new account takes over these keys besides those of the guest profile. */
const GUEST_KEYS = ['installedAddons', 'addonsListUpdatedAt'];
const isOfGuest = (key: string) => GUEST_KEYS.includes(key) || isOfProfile(key, GUEST_PROFILE_ID);

export function clearProfileStorage(storage: KeyValueStorage, profileId: string): void {
  for (const key of storage.getAllKeys()) if (isOfProfile(key, profileId)) storage.removeItem(key);
}

export function clearUserScopedStorage(storage: KeyValueStorage, keepGuestData = false): void {
  const isReportingOptedOut = hasReportingOptOut(storage);
  const isKept = (key: string) => keepGuestData && isOfGuest(key);
  for (const key of storage.getAllKeys()) if (isUserScoped(key) && !isKept(key)) storage.removeItem(key);
  if (isReportingOptedOut) keepReportingOptOut(storage);
}

/** Copies a guest's data to the storage of another backend. */
export function copyGuestData(from: KeyValueStorage, to: KeyValueStorage): void {
  for (const key of from.getAllKeys().filter(isOfGuest)) to.setItem(key, from.getItem(key) ?? '');
}

export function copyReportingOptOut(from: KeyValueStorage, to: KeyValueStorage): void {
  if (hasReportingOptOut(from)) keepReportingOptOut(to);
}

interface Owner {
  id: string;
  /** Missing in the data of earlier versions. */
  email?: string;
}

/**
 * Keeps the unsent changes of a user whose session was ended elsewhere. Returns whether there are any. If so, the
 * caller mustn't delete the user's data.
 */
export function keepUnsentChanges(storage: KeyValueStorage, { id, email }: Owner): boolean {
  if (!storage.getAllKeys().some(startsWithAny(UNSENT))) return false;
  // Resets the sync position, so that the next sign-in reads everything again. By then the backend may have been
  // restored from a backup, where the same revision numbers mean other changes.
  for (const key of storage.getAllKeys().filter(startsWithAny(PROGRESS))) storage.removeItem(key);
  if (hasReportingOptOut(storage)) keepReportingOptOut(storage);
  storage.setJSON(WAITING_FOR_KEY, { id, email } satisfies Owner);
  return true;
}

function ownerOfUnsent(storage: KeyValueStorage): Owner | null {
  const id = storage.getItem(WAITING_FOR_KEY);
  const owner = storage.getJSON<Owner>(WAITING_FOR_KEY);
  return id && !owner?.id ? { id } : owner;
}

/** Whether unsent changes wait for a user with another address than `email`. */
export function hasUnsentOfOthers(storage: KeyValueStorage, email?: string): boolean {
  const owner = ownerOfUnsent(storage);
  return owner !== null && (!email || (owner.email ?? email).toLowerCase() !== email.toLowerCase());
}

/** Call this when `userId` signs in. Returns whether the unsent changes of an ended session are theirs. */
export function claimUnsentChanges(storage: KeyValueStorage, userId: string): boolean {
  const isTheirs = ownerOfUnsent(storage)?.id === userId;
  if (isTheirs) storage.removeItem(WAITING_FOR_KEY);
  return isTheirs;
}

/** Keeps error reporting off after the next sign-in. */
const keepReportingOptOut = (storage: KeyValueStorage) =>
  storage.setJSON(settingsKey(null), { ...DEFAULT_SETTINGS, errorReportingEnabled: false });

/** Whether error reporting is off. If no profile has a choice, the one from before the last sign-out applies. */
function hasReportingOptOut(storage: KeyValueStorage): boolean {
  const choiceOf = (key: string) => asRecord(storage.getJSON(key)).errorReportingEnabled;
  const keys = storage.getAllKeys().filter((key) => key.startsWith('settings_'));
  const choices = keys.map(choiceOf).filter((choice) => choice !== undefined);
  return (choices.length > 0 ? choices : [choiceOf(settingsKey(null))]).includes(false);
}
