import { DEFAULT_AVATAR } from '#/cards/avatars/stockAvatars';
import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { errorSummary } from '#/core/requests/requestClient';
import { hasGuestKidLimits } from '#/core/session/endedKidSession';
import { ACTIVE_IS_KID_KEY } from '#/core/session/userScopedKeys';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord, textsIn } from '#/core/values/records';
import { readAfterReload, saveForReload } from '#/platform/storage/tabStore';
import { type ProfileStartMode, parseProfileStartMode } from './profileStartDecisions';

/** The editable fields of a profile. After adding one, the compiler lists the places that need it. */
export interface ProfileInput {
  name: string;
  /** Key of the avatar catalogue. */
  avatarImage: string;
  /** Format: "#rrggbb". */
  avatarColor: string;
  avatarIcon: string;
  isKid?: boolean;
}

export const PROFILE_DEFAULTS: Omit<ProfileInput, 'name'> = DEFAULT_AVATAR;

/** A viewing profile. The first one in the account's list is the main profile. */
export interface Profile extends Required<ProfileInput> {
  id: string;
  /** ISO date. */
  createdAt: string;
}

export interface ProfileList {
  profiles: Profile[];
  /**
   * All profiles that were ever deleted. If the backend was restored from a backup, a profile can be missing both here
   * and in `profiles`.
   */
  deletedIds: string[];
  /** False for the cached list, when the backend could not be reached. */
  isFromAccount: boolean;
}

const LIST_KEY = 'profiles';
const ACTIVE_KEY = 'activeProfileId';
const START_MODE_KEY = 'profileStartMode';
/** Kept after sign-out, so that the next sign-in can delete the downloads of profiles that were deleted meanwhile. */
const IDS_KEY = 'profileIdsByAccount';
/** Key of the browser tab's own copy of a stored value. */
const tabKey = (key: string) => `kinzo.tab.${key}`;

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

function readProfile(value: unknown): Profile | null {
  if (typeof value !== 'object' || value === null) return null;
  const { id, name, avatarImage, avatarColor, avatarIcon, isKid, createdAt } = value as Record<string, unknown>;
  if (typeof id !== 'string' || !id) return null;
  return {
    id,
    name: textOf(name),
    avatarImage: textOf(avatarImage),
    avatarColor: textOf(avatarColor),
    avatarIcon: textOf(avatarIcon),
    isKid: isKid === true,
    createdAt: textOf(createdAt),
  };
}

const readList = (value: unknown): Profile[] =>
  Array.isArray(value) ? value.map(readProfile).filter((profile) => profile !== null) : [];

export function createProfileService(api: ApiClient, storage: KeyValueStorage) {
  const getCachedProfiles = () => readList(storage.getJSON(LIST_KEY));

  const cacheProfiles = (profiles: readonly Profile[]) => storage.setJSON(LIST_KEY, profiles);

  const idsByAccount = () => asRecord(storage.getJSON(IDS_KEY));

  const copyActiveToTab = () => {
    for (const key of [ACTIVE_KEY, ACTIVE_IS_KID_KEY]) saveForReload(tabKey(key), storage.getItem(key));
  };

  return {
    /** The account's profiles that this device may have data of. */
    getSeenIds(accountId: string): string[] {
      const ids = idsByAccount()[accountId];
      return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
    },
    keepSeenIds: (accountId: string, ids: readonly string[]) =>
      storage.setJSON(IDS_KEY, { ...idsByAccount(), [accountId]: ids }),
    getCachedProfiles,
    cacheProfiles,
    forgetCachedProfile(id: string): void {
      const profiles = getCachedProfiles();
      const others = profiles.filter((profile) => profile.id !== id);
      if (others.length < profiles.length) cacheProfiles(others);
    },
    /** Never rejects. The response is stored only if `isWanted` is still true, since the account may have changed. */
    async getProfiles(isWanted = () => true): Promise<ProfileList> {
      try {
        const { data } = await api.get('/profiles');
        if (Array.isArray(data.profiles)) {
          const profiles = readList(data.profiles);
          if (isWanted()) cacheProfiles(profiles);
          return { profiles, deletedIds: textsIn(data.deletedIds), isFromAccount: true };
        }
        console.warn('[Profile] The account answered without a list of profiles');
      } catch (error) {
        console.warn('[Profile] The list of profiles could not be read:', errorSummary(error));
      }
      return { profiles: getCachedProfiles(), deletedIds: [], isFromAccount: false };
    },
    async createProfile(input: ProfileInput): Promise<Profile> {
      const profile = readProfile((await api.post('/profiles', input)).data.profile);
      if (!profile) throw new Error('Invalid profile response from server');
      return profile;
    },
    async updateProfile(id: string, changes: Partial<ProfileInput>): Promise<void> {
      await api.patch(`/profiles/${id}`, changes, { namesProfile: true });
    },
    async deleteProfile(id: string): Promise<void> {
      await api.delete(`/profiles/${id}`, { namesProfile: true });
    },
    getActiveProfileId: () => storage.getItem(ACTIVE_KEY),
    /** Without `isKid`, the stored flag is kept. */
    setActiveProfileId(id: string, isKid?: boolean): void {
      // Stores the flag first, since listeners on the profile's key read it.
      if (isKid !== undefined) storage.setItem(ACTIVE_IS_KID_KEY, String(isKid));
      storage.setItem(ACTIVE_KEY, id);
      copyActiveToTab();
    },
    /**
     * Call this before the app starts. If another tab has chosen a different profile since the app last ran in this one,
     * the profile picker opens. It requires the parental PIN if either profile is a kid's.
     */
    forgetProfileOfOtherTab(): void {
      const own = readAfterReload(tabKey(ACTIVE_KEY));
      if (!own || own === storage.getItem(ACTIVE_KEY)) return;
      if (readAfterReload(tabKey(ACTIVE_IS_KID_KEY)) === 'true') storage.setItem(ACTIVE_IS_KID_KEY, 'true');
      storage.removeItem(ACTIVE_KEY);
    },
    getActiveProfileIsKid: () => storage.getItem(ACTIVE_IS_KID_KEY) === 'true',
    isGuestKid: () => hasGuestKidLimits(storage),
    getStartMode: () => parseProfileStartMode(storage.getItem(START_MODE_KEY)),
    setStartMode: (mode: ProfileStartMode) => storage.setItem(START_MODE_KEY, mode),
    clearActiveProfile(): void {
      storage.removeItem(ACTIVE_KEY);
      storage.removeItem(ACTIVE_IS_KID_KEY);
      copyActiveToTab();
    },
    /** Until the user picks a profile. The kid flag stays: if a kid's profile was deleted, content remains filtered. */
    forgetActiveProfile: () => storage.removeItem(ACTIVE_KEY),
  };
}

export type ProfileService = ReturnType<typeof createProfileService>;

export const profileService = createProfileService(apiClient, storage);
