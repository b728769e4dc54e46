import { backendOnline } from '#/core/requests/backendOnline';
import type { UnsentWork } from '#/core/requests/unsentWork';
import { type Message, message, t } from '#/i18n/messages';
import { askToConfirm } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { CloudOff } from '#/ui/icons/icons';
import { useMayLeaveKidProfile } from './pin/useMayLeaveKidProfile';

const NAMES: Record<UnsentWork['name'], Message> = {
  library: message('library and history'),
  settings: message('settings'),
  addons: message('addons'),
};

/** Asks before a sign-out: for the PIN in a kid's profile, and for a confirmation if unsent changes would be lost. */
export function useMayLeaveAccount(): () => Promise<boolean> {
  const mayLeaveKidProfile = useMayLeaveKidProfile();
  const { showDialog } = useDialog();

  const mayLose = (unsent: readonly UnsentWork['name'][]) =>
    askToConfirm(
      showDialog,
      {
        title: t('Sign out and lose changes?'),
        message: t('Your latest changes have not reached your account, and signing out deletes them: {changes}.', {
          changes: unsent.map((name) => t(NAMES[name])).join(', '),
        }),
        icon: CloudOff,
        destructive: true,
      },
      t('Sign out'),
    );

  return async () => {
    if (!(await mayLeaveKidProfile())) return false;
    const unsent = await backendOnline.sendUnsent();
    return unsent.length === 0 || mayLose(unsent);
  };
}
