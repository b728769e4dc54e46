import { type DorbyIcon, iconId, iconKey, lookupDorby, randomFreeDorbyKey } from '#/cards/avatars/dorbyAvatars';
import { STOCK_AVATARS, STOCK_LOOK } from '#/cards/avatars/stockAvatars';
import { t } from '#/i18n/messages';
import { MAX_PROFILES } from '../profileLimits';
import { PROFILE_DEFAULTS, type Profile, type ProfileInput } from '../profileService';

/** What the editor holds until it is saved. The avatar's colour and emoji follow from its image. */
export interface ProfileDraft extends Omit<Required<ProfileInput>, 'avatarColor' | 'avatarIcon'> {
  /** Undefined while the profile is a new one. */
  profile: Profile | undefined;
}

const sameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

function uniqueProfileName(base: string, profiles: readonly Profile[]): string {
  const numbered = Array.from({ length: MAX_PROFILES - 1 }, (_, index) => `${base} ${index + 2}`);
  return [base, ...numbered].find((name) => !profiles.some((profile) => sameName(profile.name, name))) ?? base;
}

export const draftOfProfile = (profile: Profile): ProfileDraft => ({
  ...profile,
  avatarImage: profile.avatarImage || STOCK_LOOK.avatarImage,
  profile,
});

export const draftOfNewProfile = (isKid: boolean, profiles: readonly Profile[]): ProfileDraft => ({
  ...PROFILE_DEFAULTS,
  profile: undefined,
  name: uniqueProfileName(isKid ? t('Kids') : t('New Profile'), profiles),
  avatarImage: randomFreeDorbyKey(),
  isKid,
});

/** What keeps a name from being saved, or nothing. */
export function describeNameProblem({ profile, name }: ProfileDraft, profiles: readonly Profile[]): string | undefined {
  if (name.trim() === '') return t('Profile name is required');
  const isTaken = profiles.some((other) => other.id !== profile?.id && sameName(other.name, name));
  return isTaken ? t('A profile with that name already exists') : undefined;
}

/** The avatar as the account keeps it: with a colour and an emoji for whoever can't draw it. */
export function avatarFields(key: string): Pick<ProfileInput, 'avatarImage' | 'avatarColor' | 'avatarIcon'> {
  const [first] = STOCK_AVATARS;
  const stock = STOCK_AVATARS.find(({ id }) => id === key) ?? first!;
  return {
    avatarImage: key || stock.id,
    avatarColor: lookupDorby(key)?.colour.swatch ?? stock.gradient[0],
    avatarIcon: stock.emoji,
  };
}

/** What was edited of a profile. The rest may have changed on another device since the editor was opened. */
export function editedFields(profile: Profile, input: Required<ProfileInput>): Partial<ProfileInput> {
  const hasNewAvatar = input.avatarImage !== draftOfProfile(profile).avatarImage;
  const isEdited: Record<keyof ProfileInput, boolean> = {
    name: input.name !== profile.name,
    avatarImage: hasNewAvatar,
    avatarColor: hasNewAvatar,
    avatarIcon: hasNewAvatar,
    isKid: input.isKid !== profile.isKid,
  };
  return Object.fromEntries(Object.entries(input).filter(([field]) => isEdited[field as keyof ProfileInput]));
}

/** The avatar for a newly chosen icon. The colour stays where the icon has it, and the profile's own one comes back. */
export function keyOfIcon(icon: DorbyIcon, value: string, keepKey?: string): string {
  const current = lookupDorby(value);
  const kept = lookupDorby(keepKey);
  const colour =
    icon.colours.find(({ id }) => id === current?.colour.id) ??
    (kept && iconId(kept.icon) === iconId(icon) ? kept.colour : undefined);
  return iconKey(icon, colour);
}
