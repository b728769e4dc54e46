import type { DialogRequest } from '#/ui/dialogs/DialogProvider';

/** A dialog request from services. The icon is given by name, since services don't import views. */
export interface SourceNotice extends Omit<DialogRequest, 'icon'> {
  mark?: 'alert' | 'download' | 'offline' | 'no-wifi';
}

export type ShowNotice = (notice: SourceNotice) => void;
