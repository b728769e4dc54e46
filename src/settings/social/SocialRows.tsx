import { useEffect, useState } from 'react';
import { StyleSheet, Text } from 'react-native';
import { useStore } from 'zustand';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { t } from '#/i18n/messages';
import { formatFriendCode } from '#/party/rules/friendCodes';
import { writeClipboard } from '#/platform/input/clipboard';
import { AtSign, EyeOff } from '#/ui/icons/icons';
import { Row, type RowProps, ToggleRow } from '#/ui/settingRows/Row';
import { colors } from '#/ui/theme/colors';
import { type PrivacySwitchName, privacySwitchOf, type SwitchOwners } from './privacySwitch';

const COPIED_MS = 2000;

export function AppFriendCodeRow({ code }: { code: string }) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    writeClipboard(code).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  return (
    <Row
      icon={AtSign}
      label={t('Friend code')}
      sublabel={formatFriendCode(code)}
      onPress={() => void copy()}
      right={
        <Text role="status" style={styles.copy}>
          {isCopied ? t('Copied!') : t('Copy')}
        </Text>
      }
      last
    />
  );
}

export function PrivacyRow({ name, owners, ...row }: RowProps & { name: PrivacySwitchName; owners: SwitchOwners }) {
  const { position, isOffered, isRefused, read, move } = useStore(privacySwitchOf(name, owners));
  useEffect(() => void read(), [read]);
  // Reads the value again, since a change that was sent while offline may not have been saved.
  useWhenOnline(() => void read());
  if (!isOffered) return null;
  if (isRefused) return <Row icon={EyeOff} label={row.label} sublabel={t('Main profile only.')} />;
  return (
    <ToggleRow {...row} value={position ?? false} pending={position === null} onToggle={(isOn) => void move(isOn)} />
  );
}

const styles = StyleSheet.create({
  copy: { color: colors.textSecondary, fontSize: 12, pointerEvents: 'none' },
});
