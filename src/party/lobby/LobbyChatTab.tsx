import { Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { OWN_DIRECTION } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { ChatInput, ChatLog } from '../controls/Chat';
import { partyStyles } from '../controls/partyStyles';
import { REACTION_EMOTES } from '../partyDefaults';
import { useWatchParty } from '../WatchPartyProvider';

export function LobbyChatTab() {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  const messages = useWatchParty((party) => party.chatMessages);
  const emitReaction = useWatchParty((party) => party.emitReaction);
  return (
    <View style={[shared.fill, shared.stack]}>
      <ChatLog>
        {messages.length === 0 && (
          <Text style={[shared.note, shared.centered, styles.empty]}>{t('Say hi while everyone gets ready.')}</Text>
        )}
        {messages.map(({ id, kind, username, text }) =>
          kind === 'system' ? (
            <Text key={id} style={[shared.note, shared.centered, styles.system]}>
              {text}
            </Text>
          ) : (
            <Text selectable key={id} style={shared.body}>
              <Text style={styles.sender}>{username}</Text>{' '}
              <Text style={[OWN_DIRECTION, kind === 'reaction' && styles.emote]}>{text}</Text>
            </Text>
          ),
        )}
      </ChatLog>
      <View style={shared.line}>
        {REACTION_EMOTES.map((emote) => (
          <NimboPressable key={emote} role="button" onPress={() => emitReaction(emote)} style={styles.button}>
            <Text style={styles.emote}>{emote}</Text>
          </NimboPressable>
        ))}
      </View>
      <ChatInput placeholder={t('Type a message…')} />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  empty: { marginVertical: 'auto' },
  system: { fontStyle: 'italic' },
  sender: { color: colors.primary, fontWeight: '800' },
  emote: { color: colors.text, fontSize: 20 },
  button: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    height: 40,
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
}));
