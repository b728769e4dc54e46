import { type ComponentRef, useEffect, useRef, useState } from 'react';
import { ScrollView, Text, TextInput, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useMarkChatRead } from '#/party/controls/Chat';
import { REACTION_EMOTES } from '#/party/partyDefaults';
import { MAX_MESSAGE_LENGTH, type PartyChatMessage } from '#/party/state/partyChat';
import { useWatchParty, useWatchPartyStore } from '#/party/WatchPartyProvider';
import { KEEPS_FOCUS } from '#/platform/input/focus';
import { hasFinePointer } from '#/platform/input/pointer';
import { OWN_DIRECTION } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Send } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PanelNote } from '../panels/PanelNote';
import { PlayerSidePanel } from '../panels/PlayerSidePanel';
import { useKeyboardHeight } from '../panels/useKeyboardHeight';

export function PartyChatPanel({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const count = useWatchParty((party) => party.participants.length);
  const draft = useWatchParty((party) => party.chatDraft);
  const { setChatDraft, sendChat, emitReaction } = useWatchPartyStore().getState();
  const send = () => sendChat(draft);
  const compact = useKeyboardHeight(visible) > 0;
  const [field, setField] = useState<ComponentRef<typeof TextInput> | null>(null);
  // Focuses the text field only on devices with a mouse, which usually have a keyboard too. On a touch screen, this
  // would open the on-screen keyboard over the film.
  useEffect(() => {
    if (visible && hasFinePointer()) field?.focus();
  }, [visible, field]);

  const footer = (
    <View style={styles.footer}>
      {!compact && (
        <View style={styles.emotes}>
          {REACTION_EMOTES.map((emote) => (
            <NimboPressable
              key={emote}
              role="button"
              aria-label={t('React {e}', { e: emote })}
              pressScale={0.85}
              onPress={() => emitReaction(emote)}
              style={styles.emoteButton}
            >
              <Text style={styles.emote}>{emote}</Text>
            </NimboPressable>
          ))}
        </View>
      )}
      <View style={styles.compose}>
        <TextInput
          ref={setField}
          aria-label={t('Message the watch party')}
          placeholder={t('Type a message…')}
          placeholderTextColor={colors.textSecondary}
          value={draft}
          maxLength={MAX_MESSAGE_LENGTH}
          returnKeyType="send"
          submitBehavior="submit"
          onChangeText={setChatDraft}
          onSubmitEditing={send}
          style={styles.field}
        />
        <NimboPressable
          {...KEEPS_FOCUS}
          role="button"
          aria-label={t('Send message')}
          onPress={send}
          style={styles.send}
        >
          <Send size={18} color={colors.textDark} />
        </NimboPressable>
      </View>
    </View>
  );

  return (
    <PlayerSidePanel
      visible={visible}
      onClose={onClose}
      avoidKeyboard
      title={t('Watch party')}
      subtitle={t('{length} in the room', { length: String(count) })}
      footer={footer}
    >
      <Messages compact={compact} />
    </PlayerSidePanel>
  );
}

function Messages({ compact }: { compact: boolean }) {
  const styles = useThemedStyles(themedStyles);
  const messages = useWatchParty((party) => party.chatMessages);
  const list = useRef<ComponentRef<typeof ScrollView>>(null);
  useMarkChatRead();
  if (messages.length === 0) return <PanelNote text={t('No messages yet. Say something.')} />;
  return (
    <ScrollView
      ref={list}
      role="log"
      tabIndex={0}
      aria-label={t('Watch party chat')}
      keyboardShouldPersistTaps="handled"
      onLayout={() => list.current?.scrollToEnd({ animated: false })}
      onContentSizeChange={() => list.current?.scrollToEnd()}
      contentContainerStyle={styles.messages}
    >
      {messages.map((message) => (
        <Message key={message.id} message={message} compact={compact} />
      ))}
    </ScrollView>
  );
}

function Message({ message: { kind, username, text }, compact }: { message: PartyChatMessage; compact: boolean }) {
  const styles = useThemedStyles(themedStyles);
  if (kind === 'system') return <Text style={styles.system}>{text}</Text>;
  const name = <Text style={styles.name}>{username}</Text>;
  if (compact) {
    return (
      <Text numberOfLines={2} style={styles.text}>
        {name}
        {'  '}
        <Text style={OWN_DIRECTION}>{text}</Text>
      </Text>
    );
  }
  return (
    <View>
      {name}
      <Text selectable style={[kind === 'reaction' ? styles.emote : styles.text, OWN_DIRECTION]}>
        {text}
      </Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  messages: { gap: 10, paddingHorizontal: 2, paddingVertical: 4 },
  name: { color: colors.primary, fontSize: 12, fontWeight: '800' },
  text: { color: colors.text, fontSize: 14, lineHeight: 20 },
  system: { color: colors.textSecondary, fontSize: 12, textAlign: 'center' },
  emote: { color: colors.text, fontSize: 22 },
  footer: { gap: 6 },
  emotes: { flexDirection: 'row' },
  emoteButton: { flex: 1, height: 40, alignItems: 'center', justifyContent: 'center', borderRadius: radius.full },
  compose: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  field: {
    flex: 1,
    minWidth: 0,
    height: 42,
    paddingHorizontal: 16,
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.08)',
    color: colors.text,
    fontSize: 14,
  },
  send: {
    width: 42,
    height: 42,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
}));
