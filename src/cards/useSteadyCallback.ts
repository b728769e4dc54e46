import { useInsertionEffect, useRef, useState } from 'react';

/**
 * One function for as long as the view lives, which calls the latest that was given. Screens make their handlers anew
 * with each change of the library; cards that are given this one are not redrawn by it.
 */
export function useSteadyCallback<Argument>(callback: (value: Argument) => void): (value: Argument) => void {
  const latest = useRef(callback);
  useInsertionEffect(() => {
    latest.current = callback;
  });
  const [steady] = useState(() => (value: Argument) => latest.current(value));
  return steady;
}
