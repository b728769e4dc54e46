import { useEffect, useEffectEvent, useState } from 'react';

/**
 * Returns the result of `load` for the current `key`. Undefined while loading, without a key and after a failure, so
 * it only suits optional content.
 */
export function useLoaded<Value>(
  key: string | null | undefined | false,
  load: (key: string, isCancelled: () => boolean) => Promise<Value>,
): Value | undefined {
  const [result, setResult] = useState<{ key: string; value: Value }>();
  const start = useEffectEvent(load);
  useEffect(() => {
    if (!key) return;
    let cancelled = false;
    start(key, () => cancelled).then(
      (value) => !cancelled && setResult({ key, value }),
      () => {},
    );
    return () => {
      cancelled = true;
    };
  }, [key]);
  return result && result.key === key ? result.value : undefined;
}
