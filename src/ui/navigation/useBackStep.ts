import { useFocusEffect } from '@react-navigation/native';
import { useCallback, useEffectEvent } from 'react';
import { addBackStep, type BackStep } from './back';

/** Lets a screen undo something, such as a search, before back leaves it. */
export function useBackStep(step: BackStep): void {
  const has = useEffectEvent(step.has);
  const run = useEffectEvent(step.run);
  // Memoized, because `useFocusEffect` subscribes again for every new function.
  useFocusEffect(useCallback(() => addBackStep({ has: () => has(), run: () => run() }), []));
}
