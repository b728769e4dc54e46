import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMayLeaveKidProfile } from '#/account/pin/useMayLeaveKidProfile';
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
  const mayLeave = useMayLeaveKidProfile();
  const clearHistory = useLibrary((state) => state.clearHistory);
  const [history, setHistory] = useState<'kept' | 'clearing' | 'cleared'>('kept');
  const clearLabel = t('~18ar8in');

  async function signOut(): Promise<void> {
    if (!(await mayLeave())) return;
    await logout();
    resetToAuth();
  }

  async function signOutEverywhere(): Promise<void> {
    if (!(await mayLeave())) return;
    const isConfirmed = await logoutAll();
    resetToAuth();
    if (isConfirmed) return;
    showDialog({
      title: t('~1jeygp4'),
      message: t('~164o5pz'),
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
      const message = apiErrorMessage(failure, t('~5pjzcd'));
      showDialog({ title: t('~1uqeqcf'), message, icon: Trash2 });
    }
  }

  return (
    <View style={styles.actions}>
      <ConfirmedAction
        icon={LogOut}
        label={t('~12vm1rc')}
        title={t('~12vm1rc')}
        message={t('~12cc5dw')}
        run={signOut}
      />
      <ConfirmedAction
        icon={LogOut}
        label={t('~rnmglx')}
        title={t('~165jstt')}
        message={t('~1oow5z1')}
        run={signOutEverywhere}
      />
      <ConfirmedAction
        icon={Trash2}
        label={{ kept: clearLabel, clearing: t('~a06kq0'), cleared: t('~1pvbupp') }[history]}
        title={t('~anpzv7')}
        message={t('~1c0psi4')}
        disabled={history !== 'kept'}
        run={clear}
      />
      <NimboButton
        kind="danger"
        icon={Trash2}
        label={t('~12gq0gd')}
        onPress={() => navigation.navigate('DeleteAccount')}
      />
    </View>
  );
}

interface ConfirmedActionProps {
  icon: Icon;
  /** Of the button, and of the dialog's answer that goes ahead. */
  label: string;
  title: string;
  message: string;
  disabled?: boolean;
  run: () => Promise<void>;
}

function ConfirmedAction({ icon, label, title, message, disabled = false, run }: ConfirmedActionProps) {
  const { showDialog } = useDialog();
  return (
    <NimboButton
      kind="danger"
      icon={icon}
      label={label}
      disabled={disabled}
      onPress={() => showDialog(confirmation({ title, message, icon }, label, () => void run()))}
    />
  );
}

const styles = StyleSheet.create({ actions: { gap: 8, marginTop: 24, marginHorizontal: 20 } });
