import { t } from '#/i18n/messages';
import type { DialogRequest } from './KinzoDialog';

/** Builds the dialog that confirms a destructive action. */
export const confirmation = (question: DialogRequest, label: string, onPress: () => void): DialogRequest => ({
  ...question,
  destructive: true,
  actions: [{ label: t('Cancel') }, { label, destructive: true, onPress }],
});
