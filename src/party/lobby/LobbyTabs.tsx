import { useState } from 'react';
import { Pressable, Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { CountBadge } from '#/ui/controls/CountBadge';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { partyStyles } from '../controls/partyStyles';
import { unreadCount } from '../state/partyChat';
import { useWatchParty } from '../WatchPartyProvider';
import { LobbyChatTab } from './LobbyChatTab';
import { LobbyRoomTab, useSentInvites } from './LobbyRoomTab';
import { LobbySourcesTab } from './LobbySourcesTab';
import type { LobbySourcesStore } from './lobbySourcesStore';

type LobbyTab = 'sources' | 'room' | 'chat';

/** State of the tabs. Kept outside of `LobbyTabs`, which remounts when the window becomes too small. */
export function useLobbyTabs() {
  const [tab, setTab] = useState<LobbyTab>('sources');
  return { tab, setTab, invites: useSentInvites() };
}

interface LobbyTabsProps extends ReturnType<typeof useLobbyTabs> {
  sources: LobbySourcesStore;
}

export function LobbyTabs({ sources, tab, setTab, invites }: LobbyTabsProps) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const { isHost, participants, chatMessages, readIds, pendingJoinRequests } = useWatchParty();
  const myId = useAuth((auth) => auth.user?.id);
  const unread = unreadCount(chatMessages, readIds, myId);

  const tabs: [LobbyTab, label: string, news: number][] = [
    ['sources', isHost ? t('Pick source') : t('Sources'), 0],
    ['room', t('Room ({length})', { length: participants.length }), pendingJoinRequests.length],
    ['chat', t('Chat'), unread],
  ];

  return (
    <>
      <View role="tablist" style={shared.line}>
        {tabs.map(([name, label, news]) => (
          <Pressable
            key={name}
            role="tab"
            aria-selected={name === tab}
            accessibilityHint={name !== tab && news > 0 ? t('{label}, {count} new', { label, count: news }) : undefined}
            onPress={() => setTab(name)}
            style={[styles.tab, name === tab && styles.active]}
          >
            <Text numberOfLines={1} style={[styles.label, name === tab && styles.activeLabel]}>
              {label}
            </Text>
            {name !== tab && <CountBadge count={news} most={9} />}
          </Pressable>
        ))}
      </View>
      <View role="tabpanel" style={shared.fill}>
        {tab === 'sources' && <LobbySourcesTab sources={sources} />}
        {tab === 'room' && <LobbyRoomTab invites={invites} />}
        {tab === 'chat' && <LobbyChatTab />}
      </View>
    </>
  );
}

const themedStyles = themed((colors) => ({
  tab: {
    // Longer labels get more width.
    flexGrow: 1,
    flexShrink: 1,
    minWidth: 0,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    height: 40,
    paddingHorizontal: 8,
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
  active: { backgroundColor: colors.primary },
  label: { flexShrink: 1, color: colors.text, fontSize: 14, fontWeight: '700' },
  activeLabel: { color: colors.textDark },
}));
