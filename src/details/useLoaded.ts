import { useEffect, useEffectEvent, useState } from 'react';

/** What a load that never fails answered for this very key. Undefined until then, and for no key. */
export function useLoaded<Value>(key: string | null, load: (key: string) => Promise<Value>): Value | undefined {
  const [answer, setAnswer] = useState<{ key: string; value: Value }>();
  const start = useEffectEvent(load);
  useEffect(() => {
    if (key === null) return;
    let isCurrent = true;
    void start(key).then((value) => {
      if (isCurrent) setAnswer({ key, value });
    });
    return () => {
      isCurrent = false;
    };
  }, [key]);
  return answer?.key === key ? answer.value : undefined;
}
