import type { DialogRequest } from '#/ui/dialogs/DialogProvider';

/** A dialog as services ask for it: with its icon by name, since they know no views. */
export interface SourceNotice extends Omit<DialogRequest, 'icon'> {
  mark?: 'alert' | 'download' | 'offline' | 'no-wifi';
}

export type ShowNotice = (notice: SourceNotice) => void;
