import type { ReactNode } from 'react';
import { Text, View } from 'react-native';
import { ProfileAvatar } from '#/cards/avatars/ProfileAvatar';
import { isRecord, textOrNull } from '#/core/values/records';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Null means the default avatar, undefined means none. */
const friendAvatarKey = (avatar: unknown) => (isRecord(avatar) ? textOrNull(avatar.image) || null : undefined);

interface FriendAvatarProps {
  avatar?: unknown;
  name: string;
  size: number;
  /** Drawn over the avatar. */
  children?: ReactNode;
}

/** Another user's avatar, or their initial. Hidden from screen readers, since the name is always next to it. */
export function FriendAvatar({ avatar, name, size, children }: FriendAvatarProps) {
  const styles = useThemedStyles(themedStyles);
  const avatarImage = friendAvatarKey(avatar);
  return (
    <View aria-hidden style={[styles.circle, { width: size, height: size }]}>
      {avatarImage === undefined ? (
        <Text style={[styles.initial, { fontSize: size * 0.42 }]}>{[...name][0]?.toUpperCase()}</Text>
      ) : (
        <ProfileAvatar profile={{ avatarImage }} size={size} borderRadius={size / 2} />
      )}
      {children}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  circle: {
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  initial: { color: colors.primary, fontWeight: '800' },
}));
