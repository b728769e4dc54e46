import { CurrentsAvatar } from './CurrentsAvatar';
import { DorbyV2Avatar } from './DorbyV2Avatar';
import { displayAvatarKey } from './dorbyAvatars';

interface ProfileAvatarProps {
  /** A profile, or any record with the avatar's key. */
  profile: { readonly avatarImage?: string | null | undefined };
  size?: number;
  /** Half the size makes it round. */
  borderRadius?: number | undefined;
  /** Only the character, without the dark square behind it. */
  bare?: boolean;
}

/** The face of a profile, a friend or a party member, whatever set its avatar comes from. */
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
