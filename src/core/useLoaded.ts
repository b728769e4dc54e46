import { useEffect, useEffectEvent, useState } from 'react';

/**
 * What `load` answered for this very key. Undefined until then, for no key, and when it failed: it is for what a screen
 * can do without.
 */
export function useLoaded<Value>(
  key: string | null | undefined | false,
  load: (key: string, isCancelled: () => boolean) => Promise<Value>,
): Value | undefined {
  const [result, setAnswer] = useState<{ key: string; value: Value }>();
  const start = useEffectEvent(load);
  useEffect(() => {
    if (!key) return;
    let cancelled = false;
    start(key, () => cancelled).then(
      (value) => !cancelled && setAnswer({ key, value }),
      () => {},
    );
    return () => {
      cancelled = true;
    };
  }, [key]);
  return result && result.key === key ? result.value : undefined;
}
