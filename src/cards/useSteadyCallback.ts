import { useInsertionEffect, useRef, useState } from 'react';

/**
 * Returns a function that never changes and calls the latest `callback`, so that memoized cards don't render again when
 * a screen recreates its handlers.
 */
export function useSteadyCallback<Values extends unknown[], Result>(
  callback: (...values: Values) => Result,
): (...values: Values) => Result {
  const latest = useRef(callback);
  useInsertionEffect(() => {
    latest.current = callback;
  });
  const [steady] = useState(
    () =>
      (...values: Values) =>
        latest.current(...values),
  );
  return steady;
}
