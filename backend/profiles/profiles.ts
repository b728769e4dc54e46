import { randomUUID } from 'node:crypto';
import * as v from 'valibot';
import { MAX_PROFILE_NAME_LENGTH, MAX_PROFILES } from '../../src/account/profileLimits';
import type { ProfileInput, Profile as PublicProfile } from '../../src/account/profileService';
import { DEFAULT_AVATAR } from '../../src/cards/avatars/stockAvatars';
import { omitNullish } from '../../src/core/values/records';
import { DEFAULT_THEME_ID, type ThemeId } from '../../src/ui/theme/themeIds';
import { type Clock, isoTime } from '../clock';
import { httpError } from '../http/httpError';
import type { Caller } from '../http/signedIn';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from '../sync/changes';

export interface Profile extends PublicProfile {
  theme: { themeId: ThemeId; revision: number };
}

const shortText = (longest: number) =>
  v.pipe(
    v.string(),
    v.transform((text) => text.slice(0, longest)),
  );
export const ProfileFields = v.object({
  name: v.nullish(v.string()),
  isKid: v.nullish(v.boolean()),
  avatarImage: v.nullish(shortText(200)),
  avatarColor: v.nullish(shortText(20)),
  avatarIcon: v.nullish(shortText(20)),
} satisfies Record<keyof ProfileInput, v.GenericSchema>);
type ProfileFields = v.InferOutput<typeof ProfileFields>;

export const publicProfile = ({ theme: _theme, ...profile }: Profile): PublicProfile => profile;

export type Profiles = ReturnType<typeof createProfiles>;

/** An account's profiles. The first is the main profile: it can't be deleted, and only it manages kids' profiles. */
export function createProfiles(store: Store, clock: Clock, changes: Changes) {
  const profiles = store.table<Profile>('profiles');
  const list = (accountId: string) => [...profiles.of(accountId).values()];
  const isMain = (accountId: string, profileId: string | null) => list(accountId)[0]?.id === profileId;

  /** Throws 404 for unknown profiles, including those of other accounts. */
  function get(accountId: string, profileId: string | null | undefined): Profile {
    const profile = profileId ? profiles.get(accountId, profileId) : undefined;
    if (!profile) throw httpError(404, 'profileNotFound');
    return profile;
  }

  function checkName(accountId: string, value: ProfileFields['name'], ownId?: string): string {
    const name = value?.trim();
    if (!name) throw httpError(400, 'profileNameIsRequired');
    if (name.length > MAX_PROFILE_NAME_LENGTH) throw httpError(400, 'profileNameMustBe50Characters');
    const taken = list(accountId).some(
      (profile) => profile.id !== ownId && profile.name.toLowerCase() === name.toLowerCase(),
    );
    if (taken) throw httpError(409, 'aProfileWithThatNameAlready');
    return name;
  }

  function save(origin: ChangeOrigin, profile: Profile) {
    profiles.set(origin.accountId, profile.id, profile);
    changes.record(origin, { profileId: null, resource: 'profile', resourceId: profile.id });
    changes.emit(origin, { resource: 'profile', profileId: null, data: publicProfile(profile) });
  }

  const fresh = (name: string): Profile => ({
    id: randomUUID(),
    name,
    ...DEFAULT_AVATAR,
    isKid: false,
    createdAt: isoTime(clock.now()),
    theme: { themeId: DEFAULT_THEME_ID, revision: 0 },
  });

  return {
    list,
    get,
    isMain,
    save,
    deletedIds: (accountId: string) => changes.deletedIds(accountId, 'profile'),

    createFirst(accountId: string, name: string) {
      save({ accountId, deviceId: null }, fresh(name));
    },

    create(caller: Caller, input: ProfileFields): Profile {
      const { accountId, profileId } = caller;
      const existing = list(accountId);
      const name = checkName(accountId, input.name);
      if (existing.length >= MAX_PROFILES) throw httpError(409, 'thisAccountHasNoRoomFor');
      const isKid = input.isKid === true;
      if (isKid && existing.length === 0) throw httpError(400, 'theMainProfileCannotBeA');
      if (isKid && !isMain(accountId, profileId)) throw httpError(403, 'onlyTheMainProfileCanManage');
      const profile = { ...fresh(name), ...omitNullish(input), name, isKid };
      save(caller, profile);
      return profile;
    },

    change(caller: Caller, id: string, input: ProfileFields): Profile {
      const { accountId, profileId } = caller;
      const profile = get(accountId, id);
      const isKid = input.isKid ?? profile.isKid;
      if (isKid && isMain(accountId, id)) throw httpError(400, 'theMainProfileCannotBeA');
      if ((isKid || profile.isKid) && !isMain(accountId, profileId))
        throw httpError(403, 'onlyTheMainProfileCanManage');
      const name = input.name === undefined ? profile.name : checkName(accountId, input.name, id);
      // Older apps omit fields that they don't know, and these keep their values.
      const changed = { ...profile, ...omitNullish(input), name, isKid };
      save(caller, changed);
      return changed;
    },

    setTheme(caller: Caller, themeId: ThemeId): Profile {
      const profile = get(caller.accountId, caller.profileId);
      // Devices ignore revisions lower than their own. After the backend was restored from a backup, that can be higher
      // than the last one here, so new revisions are times.
      const revision = Math.max(profile.theme.revision + 1, clock.now());
      const changed = { ...profile, theme: { themeId, revision } };
      save(caller, changed);
      return changed;
    },

    remove(caller: Caller, id: string) {
      const { accountId, profileId } = caller;
      const profile = get(accountId, id);
      if (isMain(accountId, id)) throw httpError(400, 'cannotDeleteTheMainProfile');
      if (profile.isKid && !isMain(accountId, profileId)) throw httpError(403, 'onlyTheMainProfileCanManage');
      profiles.delete(accountId, id);
      store.forget(id);
      changes.forgetProfile(accountId, id);
      changes.record(caller, { profileId: null, resource: 'profile', resourceId: id, deleted: true });
      changes.emit(caller, { resource: 'profile', profileId: null, data: { id, deleted: true } });
    },
  };
}
