import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMayLeaveKidProfile } from '#/account/pin/useMayLeaveKidProfile';
import { useMayLeaveAccount } from '#/account/useMayLeaveAccount';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { useLibrary } from '#/library/LibraryProvider';
import { NimboButton } from '#/ui/controls/NimboButton';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import type { Icon } from '#/ui/icons/drawnIcon';
import { LogOut, Trash2 } from '#/ui/icons/icons';
import { resetToAuth } from '#/ui/navigation/navigationRef';
import { useRootNavigation } from '#/ui/navigation/routes';

export function AccountActions() {
  const navigation = useRootNavigation();
  const { showDialog } = useDialog();
  const { logout, logoutAll } = useAuth();
  const mayLeave = useMayLeaveAccount();
  const mayLeaveKidProfile = useMayLeaveKidProfile();
  const clearHistory = useLibrary((state) => state.clearHistory);
  const [history, setHistory] = useState<'kept' | 'clearing' | 'cleared'>('kept');
  const [leaving, setLeaving] = useState<'here' | 'everywhere'>();
  const clearLabel = t('Clear watch history');

  async function signOut(): Promise<void> {
    setLeaving('here');
    if (!(await mayLeave())) return setLeaving(undefined);
    await logout();
    resetToAuth();
  }

  async function signOutEverywhere(): Promise<void> {
    setLeaving('everywhere');
    if (!(await mayLeave())) return setLeaving(undefined);
    const isConfirmed = await logoutAll();
    resetToAuth();
    if (isConfirmed) return;
    showDialog({
      title: t('Other devices may still be signed in'),
      message: t('You are signed out here, but Kinzo could not sign out your other devices. Sign in and try again.'),
      icon: LogOut,
    });
  }

  async function clear(): Promise<void> {
    setHistory('clearing');
    try {
      await clearHistory();
      setHistory('cleared');
    } catch (failure) {
      setHistory('kept');
      const message = apiErrorMessage(failure, t('Something went wrong. Check your connection and try again.'));
      showDialog({ title: t('Could not clear your history'), message, icon: Trash2 });
    }
  }

  return (
    <View style={styles.actions}>
      <ConfirmedAction
        icon={LogOut}
        label={t('Sign out')}
        title={t('Sign out')}
        message={t('Are you sure you want to sign out?')}
        busy={leaving === 'here'}
        run={signOut}
      />
      <ConfirmedAction
        icon={LogOut}
        label={t('Sign out all devices')}
        title={t('Sign out on all devices')}
        message={t('This signs out Kinzo on every device for this account, including this one. Are you sure?')}
        busy={leaving === 'everywhere'}
        run={signOutEverywhere}
      />
      <ConfirmedAction
        icon={Trash2}
        label={{ kept: clearLabel, clearing: t('Clearing'), cleared: t('Watch history cleared') }[history]}
        title={t('Clear watch history?')}
        message={t(
          'This erases everything you have watched on this profile: Continue Watching, resume positions and the history list. It cannot be undone. Your library, favourites and watchlist are not touched.',
        )}
        disabled={history !== 'kept'}
        run={clear}
      />
      <NimboButton
        kind="danger"
        icon={Trash2}
        label={t('Delete account')}
        onPress={async () => {
          // A kid must enter the PIN first: the next screen asks for the password, but the browser may fill that in.
          if ((await mayLeaveKidProfile()) && navigation.isFocused()) navigation.navigate('DeleteAccount');
        }}
      />
    </View>
  );
}

interface ConfirmedActionProps {
  icon: Icon;
  /** Label of the button, and of the dialog's confirming button. */
  label: string;
  title: string;
  message: string;
  disabled?: boolean;
  busy?: boolean;
  run: () => Promise<void>;
}

function ConfirmedAction({ icon, label, title, message, disabled = false, busy = false, run }: ConfirmedActionProps) {
  const { showDialog } = useDialog();
  return (
    <NimboButton
      kind="danger"
      icon={icon}
      label={label}
      disabled={disabled}
      busy={busy}
      onPress={() => showDialog(confirmation({ title, message, icon }, label, () => void run()))}
    />
  );
}

const styles = StyleSheet.create({ actions: { gap: 8, marginTop: 24, marginHorizontal: 20 } });
