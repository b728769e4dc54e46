import type { ComponentProps } from 'react';
import { Text } from 'react-native';

interface FitLabelProps extends ComponentProps<typeof Text> {
  maxLines?: number;
  children: string;
}

export const FIT_LABEL_MIN_SCALE = 0.7;

/** A label that shrinks its font rather than break a word. */
export function FitLabel({ maxLines = 2, ...text }: FitLabelProps) {
  const isOneWord = !/\s/.test(text.children.trim());
  return (
    <Text
      {...text}
      numberOfLines={isOneWord ? 1 : maxLines}
      adjustsFontSizeToFit
      minimumFontScale={FIT_LABEL_MIN_SCALE}
    />
  );
}
