import { useFocusEffect } from '@react-navigation/native';
import { useCallback, useEffectEvent } from 'react';
import { addBackStep, type BackStep } from './back';

/** For a screen with a step of its own. All others are left in the same way, without a word of theirs. */
export function useBackStep(step: BackStep): void {
  const has = useEffectEvent(step.has);
  const run = useEffectEvent(step.run);
  // The navigator listens anew for every new function.
  useFocusEffect(useCallback(() => addBackStep({ has: () => has(), run: () => run() }), []));
}
