import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { writeClipboard } from '#/platform/input/clipboard';
import { NimboButton } from '#/ui/controls/NimboButton';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FormField } from '#/ui/form/FormField';
import { RoundButton } from '#/ui/form/RoundButton';
import { Copy, Share2, UserPlus, Users } from '#/ui/icons/icons';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { partyStyles } from '../controls/partyStyles';
import { FRIEND_LIMIT } from '../partyDefaults';
import { formatFriendCode, showFriendCodeCharsLine } from '../rules/friendCodes';
import { useClipboardPartyLink } from '../screens/linkDialogs';
import { shareLinkService } from '../share/shareLinkService';
import { codeInMessage, friendShareText, normalizePartyCode } from '../share/shareLinks';
import { useWatchParty } from '../WatchPartyProvider';
import type { FriendActions } from './friendActions';

const MIN_JOIN_CODE_LENGTH = 4;
const MAX_JOIN_CODE_LENGTH = 8;

interface FriendsTopPanelProps {
  username: string;
  code: string | null;
  isLoading: boolean;
  actions: FriendActions;
}

export function FriendsTopPanel({ username, code, isLoading, actions }: FriendsTopPanelProps) {
  const shared = useThemedStyles(partyStyles);
  const [isJoinOpen, setJoinOpen] = useState(false);
  return (
    <View style={[shared.card, styles.panel]}>
      {code ? <OwnCode username={username} code={code} /> : isLoading && <View style={styles.ownCode} />}
      <AddRow add={actions.add} />
      {isJoinOpen ? (
        <JoinRow join={actions.joinPartyCode} />
      ) : (
        <PillButton
          kind="text"
          icon={Users}
          label={t('Join a watch party with a code')}
          onPress={() => setJoinOpen(true)}
        />
      )}
    </View>
  );
}

function OwnCode({ username, code }: { username: string; code: string }) {
  const shared = useThemedStyles(partyStyles);
  const { showDialog } = useDialog();
  const copy = () =>
    writeClipboard(formatFriendCode(code)).then(
      () => showDialog({ title: t('Copied'), message: t('Your friend code was copied to the clipboard.'), icon: Copy }),
      () => showDialog({ title: t('Could not copy the code'), message: formatFriendCode(code), icon: Copy }),
    );
  return (
    <View style={[shared.line, styles.ownCode]}>
      <View style={shared.fill}>
        {!!username && (
          <Text numberOfLines={1} style={shared.note}>
            {t('You: {username}', { username })}
          </Text>
        )}
        <Text selectable style={shared.name}>
          {t('Code: {formatFriendCode}', { formatFriendCode: formatFriendCode(code) })}
        </Text>
      </View>
      <PillButton kind="secondary" icon={Copy} label={t('Copy')} onPress={copy} />
      <RoundButton
        icon={Share2}
        size={36}
        label={t('Share my friend link')}
        onPress={() => shareLinkService.shareText(friendShareText(code))}
      />
    </View>
  );
}

/** State of a text field that is cleared once `send` succeeds. */
function useSentText(send: (text: string) => Promise<boolean>) {
  const [text, setText] = useState('');
  const [isBusy, setBusy] = useState(false);
  async function submit(value: string): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    if (await send(value)) setText('');
    setBusy(false);
  }
  return { text, setText, isBusy, submit };
}

function AddRow({ add }: { add: FriendActions['add'] }) {
  const shared = useThemedStyles(partyStyles);
  const isAtLimit = useWatchParty(({ friends }) => friends.length >= FRIEND_LIMIT);
  const { text, setText, isBusy, submit } = useSentText(add);
  const canAdd = !isAtLimit && text.trim() !== '';
  return (
    <>
      <View style={shared.row}>
        <View style={shared.fill}>
          <FormField
            label={t("Friend's name or code")}
            value={text}
            onChangeText={(typed) => setText(codeInMessage(typed) ?? typed)}
            editable={!isAtLimit}
            autoCapitalize="none"
            autoCorrect={false}
            onSubmitEditing={() => canAdd && submit(text)}
          />
        </View>
        <NimboButton
          icon={UserPlus}
          label={t('Add')}
          accessibilityLabel={t('Add friend')}
          busy={isBusy}
          disabled={!canAdd}
          onPress={() => submit(text)}
          style={styles.submit}
        />
      </View>
      {showFriendCodeCharsLine(text) && <Text style={shared.note}>{t('Friend codes never use 0, 1, I or O.')}</Text>}
      {isAtLimit && <Text style={shared.note}>{t('Friend limit reached.')}</Text>}
    </>
  );
}

function JoinRow({ join }: { join: FriendActions['joinPartyCode'] }) {
  const shared = useThemedStyles(partyStyles);
  const { text, setText, isBusy, submit } = useSentText(join);
  const canJoin = text.trim().length >= MIN_JOIN_CODE_LENGTH;
  const joinTyped = () => canJoin && submit(text.trim());
  useClipboardPartyLink(true, (code) => {
    setText(code);
    void submit(code);
  });
  return (
    <View style={shared.row}>
      <View style={shared.fill}>
        <FormField
          label={t('Watch party code...')}
          aria-label={t('Watch party code')}
          value={text}
          onChangeText={(typed) => setText(normalizePartyCode(typed, MAX_JOIN_CODE_LENGTH))}
          style={text !== '' && shared.code}
          autoFocus
          autoCapitalize="characters"
          autoCorrect={false}
          returnKeyType="go"
          onSubmitEditing={joinTyped}
        />
      </View>
      <NimboButton
        label={t('Join')}
        accessibilityLabel={t('Join watch party')}
        busy={isBusy}
        disabled={!canJoin}
        onPress={joinTyped}
        style={styles.submit}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  panel: { gap: spacing.md, backgroundColor: 'rgba(255, 255, 255, 0.03)' },
  ownCode: { minHeight: 42 },
  // Same width for both buttons, so that their fields align.
  submit: { minWidth: 96 },
});
