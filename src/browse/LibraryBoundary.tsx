import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { noResponseText } from '#/core/requests/apiErrorMessage';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { useLibrary } from '#/library/LibraryProvider';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { WifiOff } from '#/ui/icons/icons';

/** Shows `children`, which say that there are no titles, unless this device has never received the account's titles. */
export function LibraryBoundary({ children }: { children: ReactNode }) {
  const isNeverSynced = useLibrary((state) => state.isNeverSynced);
  const isLoading = useLibrary((state) => state.isLoading);
  const pullLibrary = useLibrary((state) => state.pullLibrary);
  const checkAccount = useAuth((state) => state.checkAccount);
  if (!isNeverSynced) return children;
  const retry = () => {
    pullLibrary();
    // After an offline start there is no session yet. Restoring it also syncs the library.
    checkAccount();
  };
  return (
    <ScreenNotice plain icon={WifiOff} text={noResponseText(null)}>
      <NimboButton label={t('Try again')} busy={isLoading} onPress={retry} style={styles.retry} />
    </ScreenNotice>
  );
}

const styles = StyleSheet.create({ retry: { minWidth: 160, marginTop: 8 } });
