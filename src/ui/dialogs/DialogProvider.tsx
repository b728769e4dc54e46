import { createContext, type ReactNode, useContext, useRef, useState } from 'react';
import { waitForTurn } from '../overlay/openOverlays';
import { type DialogAction, type DialogRequest, KinzoDialog } from './KinzoDialog';

export type { DialogAction, DialogRequest } from './KinzoDialog';

export interface DialogHost {
  /** Shows a dialog above everything, in place of the one that may be open. */
  showDialog(request: DialogRequest): void;
}

const DialogContext = createContext<DialogHost | null>(null);

/** Holds the app's one dialog for notices and questions. */
export function DialogProvider({ children }: { children: ReactNode }) {
  // The request stays after its dialog was dismissed: the card is still seen while it leaves.
  const [{ request, visible }, setDialog] = useState<{ request?: DialogRequest; visible: boolean }>({ visible: false });
  const unanswered = useRef<DialogRequest>(undefined);
  const dismiss = (chosen?: DialogAction) => {
    if (!chosen) unanswered.current?.onUnanswered?.();
    unanswered.current = undefined;
    setDialog((last) => ({ ...last, visible: false }));
  };
  const show = (next: DialogRequest) => {
    unanswered.current?.onUnanswered?.();
    unanswered.current = next;
    setDialog({ request: next, visible: true });
    next.signal?.addEventListener('abort', () => unanswered.current === next && dismiss());
  };
  const [host] = useState<DialogHost>(() => ({
    showDialog(next) {
      if (!next.waitsForTurn) return show(next);
      const giveUp = waitForTurn(() => show(next));
      next.signal?.addEventListener('abort', giveUp);
    },
  }));
  return (
    <DialogContext value={host}>
      {children}
      <KinzoDialog {...request} visible={visible} onDismiss={dismiss} />
    </DialogContext>
  );
}

export function useDialog(): DialogHost {
  const host = useContext(DialogContext);
  if (!host) throw new Error('useDialog must be used within DialogProvider');
  return host;
}
