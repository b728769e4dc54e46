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
export function ProfileAvatar({ profile, size = 80, borderRadius = size * 0.22, bare = false }: ProfileAvatarProps) {
  const key = displayAvatarKey(profile.avatarImage);
  const frame = { size, borderRadius, bare };
  return key === null ? (
    <CurrentsAvatar value={profile.avatarImage} {...frame} />
  ) : (
    <DorbyV2Avatar avatarKey={key} {...frame} />
  );
}
