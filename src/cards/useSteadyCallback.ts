import { useInsertionEffect, useRef, useState } from 'react';

/**
 * One function for as long as the view lives, which calls the latest that was given. Screens make their handlers anew
 * with each change of the library; cards that are given this one are not redrawn by it.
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
