import { useDialog } from '#/ui/dialogs/DialogProvider';
import { CloudOff, Download, TriangleAlert, WifiOff } from '#/ui/icons/icons';
import type { ShowNotice } from './sourceNotices';

const ICONS = { alert: TriangleAlert, download: Download, offline: CloudOff, 'no-wifi': WifiOff };

export function useShowNotice(): ShowNotice {
  const { showDialog } = useDialog();
  return ({ mark, ...request }) => showDialog({ ...request, icon: mark && ICONS[mark] });
}
