import { useEffect, useState } from 'react';

/** True once `flag` has been true for `delay` milliseconds. Short waits then show no loading indicator. */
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
