import { CurrentsAvatar } from './CurrentsAvatar';
import { DorbyV2Avatar } from './DorbyV2Avatar';
import { displayAvatarKey } from './dorbyAvatars';

interface ProfileAvatarProps {
  profile: { readonly avatarImage?: string | null };
  size?: number;
  borderRadius?: number;
  /** Omits the dark square behind the character. */
  bare?: boolean;
}

/** The avatar of a profile, friend or party member, from either avatar set. */
export function ProfileAvatar({ profile, size = 80, borderRadius, bare = false }: ProfileAvatarProps) {
  const { avatarImage } = profile;
  const key = displayAvatarKey(avatarImage);
  const radius = borderRadius ?? size * 0.22;
  return key === null ? (
    <CurrentsAvatar value={avatarImage} size={size} borderRadius={radius} bare={bare} />
  ) : (
    <DorbyV2Avatar avatarKey={key} size={size} borderRadius={radius} bare={bare} />
  );
}
