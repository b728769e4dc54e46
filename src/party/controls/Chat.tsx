import { type ComponentRef, type ReactNode, useEffect, useRef } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { t } from '#/i18n/messages';
import { FormField } from '#/ui/form/FormField';
import { RoundButton } from '#/ui/form/RoundButton';
import { Send } from '#/ui/icons/icons';
import { spacing } from '#/ui/theme/layoutTokens';
import { MAX_MESSAGE_LENGTH } from '../state/partyChat';
import { useWatchParty, useWatchPartyStore } from '../WatchPartyProvider';

/** Marks all messages as read while the chat is open. */
export function useMarkChatRead(): void {
  const party = useWatchPartyStore();
  const newestId = useWatchParty((room) => room.chatMessages.at(-1)?.id);
  useEffect(() => {
    if (newestId) party.getState().markChatRead();
  }, [party, newestId]);
}

/** Scrolls to each new message. */
export function ChatLog({ children }: { children: ReactNode }) {
  const list = useRef<ComponentRef<typeof ScrollView>>(null);
  useMarkChatRead();
  // `onContentSizeChange` isn't enough: a full chat drops a message for each new one, so its height may not change.
  const newestId = useWatchParty((party) => party.chatMessages.at(-1)?.id);
  const showEnd = () => list.current?.scrollToEnd({ animated: true });
  useEffect(() => {
    if (newestId) list.current?.scrollToEnd({ animated: true });
  }, [newestId]);
  return (
    <ScrollView
      ref={list}
      role="log"
      aria-label={t('Chat')}
      tabIndex={0}
      keyboardShouldPersistTaps="handled"
      onContentSizeChange={showEnd}
      style={styles.log}
      contentContainerStyle={styles.messages}
    >
      {children}
    </ScrollView>
  );
}

export function ChatInput({ placeholder }: { placeholder: string }) {
  const draft = useWatchParty((party) => party.chatDraft);
  const { setChatDraft, sendChat } = useWatchPartyStore().getState();
  const send = () => sendChat(draft);
  return (
    <FormField
      label={placeholder}
      value={draft}
      onChangeText={setChatDraft}
      maxLength={MAX_MESSAGE_LENGTH}
      returnKeyType="send"
      onSubmitEditing={send}
      trailing={<RoundButton icon={Send} label={t('Send')} size={36} onPress={send} />}
    />
  );
}

const styles = StyleSheet.create({
  log: { flex: 1 },
  messages: { flexGrow: 1, gap: spacing.sm, paddingVertical: spacing.sm },
});
