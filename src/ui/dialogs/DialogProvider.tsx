import { createContext, type ReactNode, useContext, useRef, useState } from 'react';
import { queueOverlay } from '../overlay/openOverlays';
import { type DialogAction, type DialogRequest, KinzoDialog } from './KinzoDialog';

export type { DialogRequest } from './KinzoDialog';

export interface DialogHost {
  /** Shows a dialog above everything, replacing an open one. */
  showDialog(request: DialogRequest): void;
}

interface Dialogs extends DialogHost {
  /** Closes the open dialog and drops queued ones. */
  closeDialogs(): void;
}

const DialogContext = createContext<Dialogs | null>(null);

/** Renders the app's single dialog for notices and questions. */
export function DialogProvider({ children }: { children: ReactNode }) {
  // `request` outlives the dismissal, because the dialog is still visible while it animates out.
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
