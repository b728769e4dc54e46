import { createContext, type ReactNode, useContext, useRef, useState } from 'react';
import { queueOverlay } from '../overlay/openOverlays';
import { type DialogAction, type DialogRequest, KinzoDialog } from './KinzoDialog';

export type { DialogRequest } from './KinzoDialog';

export interface DialogHost {
  /** Shows a dialog above everything, in place of the one that may be open. */
  showDialog(request: DialogRequest): void;
}

interface Dialogs extends DialogHost {
  /** Takes back what is open and what waits for its turn. */
  closeDialogs(): void;
}

const DialogContext = createContext<Dialogs | null>(null);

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
  const [host] = useState<Dialogs>(() => {
    let closing = new AbortController();
    return {
      showDialog(request) {
        const signals = request.signal ? [request.signal, closing.signal] : [closing.signal];
        const next = { ...request, signal: AbortSignal.any(signals) };
        if (!next.isQueued) return show(next);
        const giveUp = queueOverlay(() => show(next));
        next.signal.addEventListener('abort', giveUp);
      },
      closeDialogs() {
        closing.abort();
        closing = new AbortController();
      },
    };
  });
  return (
    <DialogContext value={host}>
      {children}
      <KinzoDialog {...request} visible={visible} onDismiss={dismiss} />
    </DialogContext>
  );
}

export function useDialog(): Dialogs {
  const host = useContext(DialogContext);
  if (!host) throw new Error('useDialog must be used within DialogProvider');
  return host;
}
