import { useEffect, useState } from 'react';

/** True once the flag has stayed true for the delay; false as soon as it is false. Short waits show no indicator. */
export function useDelayedFlag(flag: boolean, delay = 200): boolean {
  const [lasted, setLasted] = useState(false);
  if (!flag && lasted) setLasted(false);
  useEffect(() => {
    if (!flag) return;
    const timer = setTimeout(() => setLasted(true), delay);
    return () => clearTimeout(timer);
  }, [flag, delay]);
  return flag && lasted;
}
