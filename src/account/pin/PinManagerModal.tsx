import { Text, View } from 'react-native';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { MASKED_FIELD } from '#/platform/views/viewStyles';
import { ChoiceButton } from '#/ui/dialogs/ChoiceButton';
import { FormField } from '#/ui/form/FormField';
import { KeyRound, Trash2 } from '#/ui/icons/icons';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PinDialog, PinLink, PinStatus } from './PinDialog';
import { PinPad } from './PinPad';
import { type PinManagerState, startPinManager } from './pinManagerRules';
import type { PinDialogs } from './pinStore';

type Manager = PinDialogs['manager'];

interface PinManagerModalProps {
  manager: Manager;
  canManagePin: boolean;
}

const closed = startPinManager(false, false);

function titleOf({ step, mode }: PinManagerState): string {
  switch (step) {
    case 'menu':
      return t('Parental PIN');
    case 'forgot':
      return t('Reset parental PIN');
    case 'current':
      return t('Enter current PIN');
    case 'new':
      return mode === 'set' ? t('Create a 4-digit PIN') : t('Enter a new PIN');
    case 'confirm':
      return t('Re-enter the new PIN');
    case 'remove':
      return t('Enter current PIN to remove');
  }
}

function subtitleOf({ step, mode }: PinManagerState): string {
  if (step === 'menu') return t('The PIN protects switching out of a kid profile and managing profiles.');
  if (step === 'forgot') return t('Enter your Kinzo account password to set a new PIN or turn the PIN off.');
  return mode === 'set' || mode === 'forgot'
    ? t('Set a PIN only you know. You will need it to leave a kid profile.')
    : t('Enter your 4-digit PIN.');
}

/** Sets, changes and removes the parental PIN. A forgotten PIN can be reset with the account's password. */
export function PinManagerModal({ manager, canManagePin }: PinManagerModalProps) {
  const { manager: state, isReset } = useStore(manager.store);
  const shown = state ?? closed;
  const isRemoval = shown.step === 'remove';
  return (
    <PinDialog
      visible={state !== null && (canManagePin || isReset)}
      onClose={manager.close}
      icon={isRemoval ? Trash2 : KeyRound}
      destructive={isRemoval}
      title={titleOf(shown)}
      subtitle={subtitleOf(shown)}
    >
      {shown.step === 'menu' ? (
        <Menu manager={manager} state={shown} />
      ) : shown.step === 'forgot' ? (
        <Forgot manager={manager} state={shown} />
      ) : (
        <>
          <PinPad
            length={shown.entry.length}
            onKey={manager.typeDigit}
            onDelete={manager.deleteDigit}
            disabled={shown.request !== null}
            error={shown.error !== undefined}
          />
          <PinStatus busy={shown.request !== null} error={shown.error} />
        </>
      )}
    </PinDialog>
  );
}

interface StepProps {
  manager: Manager;
  state: PinManagerState;
}

function Menu({ manager, state: { success, error } }: StepProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.step}>
      {success && (
        <Text role="status" style={[styles.result, styles.success]}>
          {success}
        </Text>
      )}
      {error && (
        <Text role="alert" style={[styles.result, styles.error]}>
          {error}
        </Text>
      )}
      <ChoiceButton kind="action" icon={KeyRound} label={t('Change PIN')} onPress={() => manager.choose('change')} />
      <ChoiceButton
        kind="action"
        destructive
        icon={Trash2}
        label={t('Remove PIN')}
        onPress={() => manager.choose('remove')}
      />
      <PinLink label={t('Forgot PIN?')} onPress={() => manager.choose('forgot')} />
    </View>
  );
}

function Forgot({ manager, state: { password, request, error } }: StepProps) {
  const styles = useThemedStyles(themedStyles);
  const isBusy = request !== null;
  return (
    <View style={styles.step}>
      <FormField
        value={password}
        onChangeText={manager.typePassword}
        onSubmitEditing={() => manager.continueWithPassword('newPin')}
        label={t('Account password')}
        // The browser would fill in a password field for a kid.
        {...MASKED_FIELD}
        readOnly={isBusy}
      />
      <PinStatus busy={isBusy} error={error} />
      <ChoiceButton
        kind="action"
        icon={KeyRound}
        label={t('Set a new PIN')}
        disabled={isBusy}
        onPress={() => manager.continueWithPassword('newPin')}
      />
      <ChoiceButton
        kind="action"
        destructive
        icon={Trash2}
        label={t('Turn the PIN off')}
        disabled={isBusy}
        onPress={() => manager.continueWithPassword('turnOff')}
      />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  step: { alignSelf: 'stretch', gap: 10 },
  result: { marginBottom: 4, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  success: { color: colors.success },
  error: { color: '#fca5a5' },
}));
