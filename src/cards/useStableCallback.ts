import { useInsertionEffect, useRef, useState } from 'react';

/**
 * Returns a function that never changes and calls the latest `callback`, so that memoized cards don't render again when
 * a screen recreates its handlers.
 */
export function useStableCallback<Values extends unknown[], Result>(
  callback: (...values: Values) => Result,
): (...values: Values) => Result {
  const latest = useRef(callback);
  useInsertionEffect(() => {
    latest.current = callback;
  });
  const [stable] = useState(
    () =>
      (...values: Values) =>
        latest.current(...values),
  );
  return stable;
}
