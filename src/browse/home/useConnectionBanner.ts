import { useEffect, useState } from 'react';

export type ConnectionBanner = 'offline' | 'back';

const BACK_MS = 2600;

/** "offline" while disconnected, "back" for a while after reconnecting, else null. */
export function useConnectionBanner(isConnected: boolean): ConnectionBanner | null {
  const [last, setLast] = useState({
    isConnected,
    banner: isConnected ? null : ('offline' as ConnectionBanner | null),
  });
  if (last.isConnected !== isConnected) setLast({ isConnected, banner: isConnected ? 'back' : 'offline' });
  useEffect(() => {
    if (last.banner !== 'back') return;
    const timer = setTimeout(() => setLast({ isConnected: true, banner: null }), BACK_MS);
    return () => clearTimeout(timer);
  }, [last.banner]);
  return last.banner;
}
