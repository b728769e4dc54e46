import { Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import { writeClipboard } from '#/platform/input/clipboard';
import { OWN_DIRECTION } from '#/platform/views/viewStyles';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Copy, Share2 } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { ChatInput, ChatLog } from '../controls/Chat';
import { partyStyles } from '../controls/partyStyles';
import { WarningBanner } from '../controls/WarningBanner';
import { useWatchParty } from '../WatchPartyProvider';
import { shareParty } from './shareParty';

const timeOfDay = (timestamp: string) =>
  new Date(timestamp).toLocaleTimeString(formatLocale([]), { hour: '2-digit', minute: '2-digit' });

export function RoomView() {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const { primary, success } = useThemeColors();
  const party = useWatchParty();
  const myId = useAuth((auth) => auth.user?.id);
  const code = party.roomCode ?? '';

  return (
    <View style={[shared.column, styles.room]}>
      <View style={[shared.line, styles.chips]}>
        <NimboPressable
          role="button"
          aria-label={t('Copy room code {value}', { value: code })}
          // If the clipboard is unavailable, the code is still visible.
          onPress={() => writeClipboard(code).catch(() => {})}
          style={[shared.chip, shared.line]}
        >
          <Text style={[shared.name, shared.accent, styles.code]}>{code}</Text>
          <Copy size={14} color={primary} />
        </NimboPressable>
        <NimboPressable
          role="button"
          aria-label={accessibleLabel(t('Share'), t('Share party link'))}
          onPress={() => shareParty(party)}
          style={[shared.chip, shared.line]}
        >
          <Share2 size={14} color={primary} />
          <Text style={[shared.name, shared.accent]}>{t('Share')}</Text>
        </NimboPressable>
      </View>
      {party.connectionLost && <WarningBanner text={t('Connection lost. Reconnecting...')} />}
      <View style={shared.wrap}>
        {party.participants.map(({ userId, username, isHost }) => (
          <View key={userId} style={[shared.chip, shared.line]}>
            <View style={[styles.dot, { backgroundColor: isHost ? primary : success }]} />
            <Text style={shared.body}>{username}</Text>
          </View>
        ))}
      </View>
      <ChatLog>
        {party.chatMessages.map(({ id, kind, userId, username, text, timestamp }) =>
          kind === 'system' ? (
            <Text key={id} style={[shared.note, shared.centered]}>
              {text}
            </Text>
          ) : (
            <View key={id} style={[styles.bubble, userId === myId && styles.own]}>
              {userId !== myId && <Text style={[shared.note, shared.accent]}>{username}</Text>}
              <Text style={[shared.body, OWN_DIRECTION]}>{text}</Text>
              <Text style={[shared.note, styles.time]}>{timeOfDay(timestamp)}</Text>
            </View>
          ),
        )}
      </ChatLog>
      <ChatInput placeholder={t('Type a message...')} />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  room: { flex: 1, gap: spacing.md, paddingBottom: spacing.md },
  chips: { justifyContent: 'center' },
  code: { letterSpacing: 3 },
  dot: { width: 8, height: 8, borderRadius: radius.full },
  bubble: {
    alignSelf: 'flex-start',
    maxWidth: '75%',
    paddingVertical: spacing.sm,
    paddingHorizontal: spacing.md,
    borderRadius: radius.lg,
    backgroundColor: colors.surfaceBackground,
  },
  own: { alignSelf: 'flex-end', backgroundColor: withAlpha(colors.primary, 0.16) },
  time: { alignSelf: 'flex-end', fontSize: 11 },
}));
