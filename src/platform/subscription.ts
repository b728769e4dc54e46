/** Ends a subscription. Calling it again does nothing. */
export type Unsubscribe = () => void;

export interface ListenerSet<Arguments extends unknown[]> {
  add(listener: (...values: Arguments) => void): Unsubscribe;
  /** Calls all listeners in order. If one throws, the error is logged and the others still run. */
  emit(...values: Arguments): void;
}

export function createListeners<Arguments extends unknown[]>(tag: string, who = 'listener'): ListenerSet<Arguments> {
  const listeners = new Set<(...values: Arguments) => void>();
  return {
    add(listener) {
      // Wrapped, so that a function added twice is called twice.
      const own = (...values: Arguments) => listener(...values);
      listeners.add(own);
      return () => listeners.delete(own);
    },
    emit(...values) {
      for (const listener of [...listeners]) {
        try {
          listener(...values);
        } catch (error) {
          console.warn(`[${tag}] ${who} threw:`, error instanceof Error ? error.message : 'unknown');
        }
      }
    },
  };
}
