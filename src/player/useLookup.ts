import { useEffect, useEffectEvent, useState } from 'react';

/**
 * What `load` answers for a key; nothing while it is asked, without a key, and when it fails: everything that the player
 * looks up is something that a film plays without. An answer counts only for the key that it was asked for.
 */
export function useLookup<Answer>(
  key: string | null | undefined | false,
  load: (key: string, isCancelled: () => boolean) => Promise<Answer>,
): Answer | undefined {
  const [known, setKnown] = useState<{ key: string; answer: Answer }>();
  const ask = useEffectEvent(load);
  useEffect(() => {
    if (!key) return;
    let cancelled = false;
    ask(key, () => cancelled).then(
      (answer) => !cancelled && setKnown({ key, answer }),
      () => {},
    );
    return () => {
      cancelled = true;
    };
  }, [key]);
  return known && known.key === key ? known.answer : undefined;
}
