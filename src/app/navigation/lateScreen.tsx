// biome-ignore-all lint/correctness/noComponentHookFactories: called once for each screen, while the table of screens loads
import { type ComponentType, useEffect, useState } from 'react';

export type AppScreen = ComponentType & {
  /** Loads the screen's code beforehand: the screen is then drawn in the very moment in which it is opened. */
  fetchCode?: () => Promise<ComponentType>;
};

/**
 * A screen whose code is loaded when it is first opened: `screen(async () => (await import('...')).AuthScreen)`. Until
 * then its place is empty. It does not suspend, because React holds back for 300 ms whatever did.
 */
export function screen(load: () => Promise<ComponentType>): AppScreen {
  let loaded: ComponentType | null = null;
  const fetchCode = async () => {
    loaded ??= await load();
    return loaded;
  };

  function Screen() {
    const [Code, setCode] = useState(() => loaded);
    const [failure, setFailure] = useState<{ reason: unknown }>();
    useEffect(() => {
      if (Code) return;
      fetchCode().then(
        (code) => setCode(() => code),
        (reason) => setFailure({ reason }),
      );
    }, [Code]);
    if (failure) throw failure.reason;
    return Code && <Code />;
  }
  return Object.assign(Screen, { fetchCode });
}
