import { useEffect, useEffectEvent } from 'react';
import { Text, View } from 'react-native';
import { systemClock } from '#/core/clock';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { IconCircle } from '#/ui/icons/IconCircle';
import { UserPlus } from '#/ui/icons/icons';
import { useThemedStyles } from '#/ui/theme/useThemedStyles';
import { partyStyles } from '../controls/partyStyles';
import type { FriendNotice } from '../state/friendsState';
import { TopCard } from './TopCard';

const SHOWN_MS = 6000;

interface FriendNoticeCardProps {
  notice: FriendNotice;
  inFlow: boolean;
  stays: boolean;
  onOpen: () => void;
  onDismiss: () => void;
}

/** Closes after `SHOWN_MS`, unless it `stays`: the Friends screen shows the same information. */
export function FriendNoticeCard({ notice, inFlow, stays, onOpen, onDismiss }: FriendNoticeCardProps) {
  const shared = useThemedStyles(partyStyles);
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => (stays ? undefined : systemClock.after(SHOWN_MS, () => dismiss())), [stays]);
  return (
    <TopCard role="status" inFlow={inFlow} onDismiss={onDismiss}>
      <NimboPressable role="button" pressScale={0.99} onPress={onOpen} style={[shared.row, shared.fill]}>
        <IconCircle icon={UserPlus} size={40} iconSize={18} />
        <View style={shared.fill}>
          <Text style={shared.name}>{notice.title}</Text>
          <Text numberOfLines={2} style={shared.note}>
            {notice.message}
          </Text>
        </View>
      </NimboPressable>
    </TopCard>
  );
}
