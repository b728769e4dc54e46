import { type ComponentProps, useState } from 'react';
import { StyleSheet, Text } from 'react-native';
import { FIT_LABEL_MIN_SCALE, fitLabelNextScale } from './fitLabelScale';
import { plainText, textFitProblems } from './textFit';

interface FitLabelProps extends ComponentProps<typeof Text> {
  maxLines?: number;
}

/** A label that keeps its words whole in every language, by a smaller font where they are too long for their place. */
export function FitLabel({ children, maxLines = 2, style, onTextLayout, ...text }: FitLabelProps) {
  const label = plainText(children).trim();
  const isOneWord = !/\s/.test(label);
  const [fit, setFit] = useState({ label, scale: 1 });
  if (fit.label !== label) setFit({ label, scale: 1 });

  const { scale } = fit;
  const fontSize = StyleSheet.flatten(style)?.fontSize ?? 14;
  const smaller = !isOneWord && scale < 1 && { fontSize: Math.round(fontSize * scale * 10) / 10 };
  return (
    <Text
      {...text}
      style={[style, smaller]}
      numberOfLines={isOneWord ? 1 : maxLines}
      adjustsFontSizeToFit={isOneWord}
      minimumFontScale={FIT_LABEL_MIN_SCALE}
      onTextLayout={(event) => {
        onTextLayout?.(event);
        if (isOneWord) return;
        const { lines } = event.nativeEvent;
        // The report ends with the last line shown, and a word may break right there.
        const unseen = label.slice(lines.map((line) => line.text).join('').length);
        const wordBroke = textFitProblems(label, [...lines, { text: unseen }], maxLines).includes('midword');
        const next = fitLabelNextScale(scale, wordBroke);
        if (next !== scale) setFit({ label, scale: next });
      }}
    >
      {children}
    </Text>
  );
}
