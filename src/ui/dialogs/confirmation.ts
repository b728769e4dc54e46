import { t } from '#/i18n/messages';
import type { DialogRequest } from './KinzoDialog';

/** Builds the dialog that confirms a destructive action. */
export const confirmation = (question: DialogRequest, label: string, onPress: () => void): DialogRequest => ({
  ...question,
  destructive: true,
  actions: [{ label: t('Cancel') }, { label, destructive: true, onPress }],
});

/** Resolves to whether the user pressed `label`. Closing the dialog counts as a no. */
export const askToConfirm = (
  showDialog: (request: DialogRequest) => void,
  question: DialogRequest,
  label: string,
): Promise<boolean> =>
  new Promise((resolve) => {
    const { destructive = false } = question;
    const actions = [
      { label: t('Cancel'), onPress: () => resolve(false) },
      { label, destructive, onPress: () => resolve(true) },
    ];
    showDialog({ ...question, actions, onUnanswered: () => resolve(false) });
  });
