import type { ViewStyle } from 'react-native';

/** Style of a scroll view whose content fades out over `top` pixels at its top and `bottom` pixels at its bottom. */
export const fadingEdges = (top: number, bottom: number): ViewStyle | null =>
  top > 0 || bottom > 0
    ? ({
        maskImage: `linear-gradient(transparent, #000 ${top}px, #000 calc(100% - ${bottom}px), transparent)`,
      } as ViewStyle)
    : null;
