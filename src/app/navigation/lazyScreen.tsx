// biome-ignore-all lint/correctness/noComponentHookFactories: called once for each screen, while the table of screens loads
import { type ComponentType, useEffect, useState } from 'react';

export type AppScreen = ComponentType & {
  /** Preloads the screen's code, so that the screen renders as soon as it is opened. */
  fetchCode?: () => Promise<ComponentType>;
};

/**
 * A screen whose code is loaded when it is first opened: `screen(async () => (await import('...')).AuthScreen)`.
 * Renders nothing until then. Doesn't suspend, because React shows suspended content up to 300 ms late.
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
