import { type DorbyIcon, iconId, iconKey, lookupDorby, randomFreeDorbyKey } from '#/cards/avatars/dorbyAvatars';
import { DEFAULT_AVATAR, STOCK_AVATARS } from '#/cards/avatars/stockAvatars';
import { t } from '#/i18n/messages';
import { MAX_PROFILES } from '../profileLimits';
import { PROFILE_DEFAULTS, type Profile, type ProfileInput } from '../profileService';

/** The editor's unsaved state. The avatar's colour and emoji are derived from its image. */
export interface ProfileDraft extends Omit<Required<ProfileInput>, 'avatarColor' | 'avatarIcon'> {
  /** Undefined for a new profile. */
  profile: Profile | undefined;
}

const sameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

function uniqueProfileName(base: string, profiles: readonly Profile[]): string {
  const numbered = Array.from({ length: MAX_PROFILES - 1 }, (_, index) => `${base} ${index + 2}`);
  return [base, ...numbered].find((name) => !profiles.some((profile) => sameName(profile.name, name))) ?? base;
}

export const draftOfProfile = (profile: Profile): ProfileDraft => ({
  ...profile,
  avatarImage: profile.avatarImage || DEFAULT_AVATAR.avatarImage,
  profile,
});

export const draftOfNewProfile = (isKid: boolean, profiles: readonly Profile[]): ProfileDraft => ({
  ...PROFILE_DEFAULTS,
  profile: undefined,
  name: uniqueProfileName(isKid ? t('Kids') : t('New Profile'), profiles),
  avatarImage: randomFreeDorbyKey(),
  isKid,
});

/** Returns why the name is invalid, or undefined. */
export function describeNameProblem({ profile, name }: ProfileDraft, profiles: readonly Profile[]): string | undefined {
  if (name.trim() === '') return t('Profile name is required');
  const isTaken = profiles.some((other) => other.id !== profile?.id && sameName(other.name, name));
  return isTaken ? t('A profile with that name already exists') : undefined;
}

/** The avatar's fields on the backend, with a colour and an emoji for apps that can't render the image. */
export function avatarFields(key: string): Pick<ProfileInput, 'avatarImage' | 'avatarColor' | 'avatarIcon'> {
  const [first] = STOCK_AVATARS;
  const stock = STOCK_AVATARS.find(({ id }) => id === key) ?? first!;
  return {
    avatarImage: key || stock.id,
    avatarColor: lookupDorby(key)?.color.swatch ?? stock.gradient[0],
    avatarIcon: stock.emoji,
  };
}

/** Returns only the edited fields, since another device may have changed the others meanwhile. */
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

/**
 * Returns the avatar for a newly chosen icon: in the current colour if the icon has it, else in the colour that the
 * profile has saved with this icon, else in the icon's first colour.
 */
export function keyOfIcon(icon: DorbyIcon, value: string, keepKey?: string): string {
  const current = lookupDorby(value);
  const kept = lookupDorby(keepKey);
  const color =
    icon.colors.find(({ id }) => id === current?.color.id) ??
    (kept && iconId(kept.icon) === iconId(icon) ? kept.color : undefined);
  return iconKey(icon, color);
}
