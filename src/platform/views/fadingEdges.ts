import type { ViewStyle } from 'react-native';

/** The style of a scroll view whose content fades out over so many units at its top and at its bottom. */
export const fadingEdges = (top: number, bottom: number): ViewStyle | null =>
  top > 0 || bottom > 0
    ? ({
        maskImage: `linear-gradient(transparent, #000 ${top}px, #000 calc(100% - ${bottom}px), transparent)`,
      } as ViewStyle)
    : null;
