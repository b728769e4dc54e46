import { useWindowDimensions } from 'react-native';

/** Height of text at the user's font scale, from its height at the default scale. */
export function useTextHeight(defaultHeight: number): number {
  return Math.ceil(defaultHeight * Math.max(1, useWindowDimensions().fontScale));
}
