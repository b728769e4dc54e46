import type { ReactNode } from 'react';
import { ActivityIndicator, ScrollView, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { Users } from '#/ui/icons/icons';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PillButton } from '../controls/PillButton';
import { partyStyles } from '../controls/partyStyles';
import { useShownInvites } from '../friends/useShownParties';
import { PARTY_CODE_LENGTH } from '../rules/friendCodes';
import { invitedText } from '../rules/partyInvites';
import { normalizePartyCode } from '../share/shareLinks';
import { useWatchParty } from '../WatchPartyProvider';
import type { JoinFormState } from './useJoinForm';

export function JoinView({ form }: { form: JoinFormState }) {
  const shared = useThemedStyles(partyStyles);
  const { primary } = useThemeColors();
  const invites = useShownInvites();
  const dismissInvite = useWatchParty((party) => party.dismissInvite);
  const { isJoining } = form;
  const join = () => form.joinByCode(form.code);

  return (
    <Middle
      mark={<Users size={64} color={primary} />}
      title={t('Join with a code')}
      text={t('Enter the 6-character room code the host shared with you.')}
    >
      {invites.map(({ id, roomCode, fromUsername, mediaTitle }) => (
        <View key={id} style={[shared.card, shared.line]}>
          <View style={shared.fill}>
            <Text numberOfLines={1} style={shared.name}>
              {invitedText(fromUsername)}
            </Text>
            {!!mediaTitle && <Text style={shared.note}>{mediaTitle}</Text>}
          </View>
          <PillButton label={t('Join')} disabled={isJoining} onPress={() => form.joinByCode(roomCode)} />
          <PillButton kind="text" muted label={t('Dismiss')} onPress={() => dismissInvite(id)} />
        </View>
      ))}
      <View style={shared.row}>
        <View style={shared.fill}>
          <FormField
            label={t('Room Code')}
            aria-label={t('Room code')}
            value={form.code}
            onChangeText={(typed) => form.setCode(normalizePartyCode(typed, PARTY_CODE_LENGTH))}
            style={form.code !== '' && shared.code}
            autoCapitalize="characters"
            autoCorrect={false}
            returnKeyType="go"
            onSubmitEditing={join}
          />
        </View>
        <NimboButton label={t('Join')} busy={isJoining} onPress={join} style={{ minWidth: 84 }} />
      </View>
      <FormNotice text={form.error} />
      <Text style={[shared.note, shared.centered]}>{t('To start a party, open a title and tap Watch Party.')}</Text>
    </Middle>
  );
}

export function ApprovalWait({ onCancel }: { onCancel: () => void }) {
  const { primary } = useThemeColors();
  const title = t('Waiting for the host to let you in...');
  const spinner = <ActivityIndicator size="large" color={primary} aria-label={title} />;
  return (
    <Middle
      mark={spinner}
      title={title}
      text={t("The host has approve-each-join on. Hang tight, you'll drop into the lobby as soon as they admit you.")}
    >
      <NimboButton label={t('Cancel')} onPress={onCancel} />
    </Middle>
  );
}

function Middle({
  mark,
  title,
  text,
  children,
}: {
  mark: ReactNode;
  title: string;
  text: string;
  children: ReactNode;
}) {
  const styles = useThemedStyles(themedStyles);
  return (
    <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.middle}>
      <View style={styles.mark}>{mark}</View>
      <Text role="heading" aria-level={2} style={styles.title}>
        {title}
      </Text>
      <Text style={styles.text}>{text}</Text>
      {children}
    </ScrollView>
  );
}

const themedStyles = themed((colors) => ({
  middle: {
    flexGrow: 1,
    justifyContent: 'center',
    alignSelf: 'center',
    width: '100%',
    maxWidth: 440,
    gap: spacing.md,
    padding: spacing.xxl,
    paddingBottom: 80,
  },
  mark: { alignItems: 'center' },
  title: { color: colors.text, fontSize: 22, fontWeight: '800', textAlign: 'center' },
  text: { marginBottom: spacing.md, color: colors.textSecondary, fontSize: 15, lineHeight: 22, textAlign: 'center' },
}));
