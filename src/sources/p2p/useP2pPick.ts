import { useEffect, useState } from 'react';
import { useShowNotice } from '../useShowNotice';
import { createP2pPick, type P2pPick } from './p2pPick';
import { p2pService } from './p2pService';

/** Prepares torrents that the user chooses on a screen. Closing the screen cancels a pending one. */
export function useP2pPick(): P2pPick {
  const showNotice = useShowNotice();
  const [pick] = useState(() => createP2pPick(p2pService, showNotice));
  useEffect(() => pick.cancel, [pick]);
  return pick;
}
