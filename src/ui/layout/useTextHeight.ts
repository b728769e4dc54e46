import { useWindowDimensions } from 'react-native';

/** Of texts with a known height, once the user's own text size is counted in. */
export function useTextHeight(usual: number): number {
  return Math.ceil(usual * Math.max(1, useWindowDimensions().fontScale));
}
