import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { ShieldCheck } from '#/ui/icons/icons';
import { PinDialog, PinLink, PinStatus } from './PinDialog';
import { PinPad } from './PinPad';
import { pinResetLabel } from './pinErrors';
import type { PinDialogs } from './pinStore';

interface PinVerifyModalProps {
  question: PinDialogs['question'];
  canManagePin: boolean;
}

export function PinVerifyModal({ question, canManagePin }: PinVerifyModalProps) {
  const { isAsked, reason, entry, isChecking, error } = useStore(question.store);
  return (
    <PinDialog
      visible={isAsked}
      onClose={() => question.answer(false)}
      icon={ShieldCheck}
      title={t('Enter parental PIN')}
      subtitle={reason || t('This is protected by the parental PIN.')}
    >
      <PinPad
        length={entry.length}
        onKey={question.typeDigit}
        onDelete={question.deleteDigit}
        disabled={isChecking}
        error={error !== undefined}
      />
      <PinStatus busy={isChecking} error={error} hint={t('Enter your 4-digit PIN')} />
      <PinLink label={pinResetLabel(canManagePin)} disabled={isChecking} onPress={question.forgot} />
    </PinDialog>
  );
}
