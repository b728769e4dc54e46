import { t } from '#/i18n/messages';
import type { DialogRequest } from './KinzoDialog';

/** The question before something is removed or ended: red, with "Cancel" as the way out. */
export const confirmation = (question: DialogRequest, label: string, onPress: () => void): DialogRequest => ({
  ...question,
  destructive: true,
  actions: [{ label: t('Cancel') }, { label, destructive: true, onPress }],
});
