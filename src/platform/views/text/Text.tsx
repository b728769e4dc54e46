import { type ComponentProps, type ComponentRef, use, useLayoutEffect, useRef } from 'react';
import { type Text as NativeText, StyleSheet } from 'react-native';
import { Text as PlainText } from 'react-native-web';
import { isRightToLeft } from '../../device/locales';
import { ScreenVisibilityContext } from '../navigation/screenVisibility';
import { shrinkToFit } from './shrinkToFit';
import { textDefaults } from './textDefaults';
import { directionOf, ellipsisPadding, mirroredAlignment, withDirectionMarks } from './textDirection';

type TextProps = ComponentProps<typeof NativeText>;

/** Adds `adjustsFontSizeToFit`, which react-native-web lacks, and right-to-left support. */
export function Text({ adjustsFontSizeToFit, minimumFontScale = 0.01, style, ...props }: TextProps) {
  const isMirrored = isRightToLeft();
  const text = isMirrored
    ? { ...directionOf(props.children), ...props, children: withDirectionMarks(props.children) }
    : props;
  const ownStyle = [
    textDefaults(),
    style,
    isMirrored ? mirroredAlignment(style) : ellipsisPadding(props.children, props.numberOfLines, style),
  ];
  if (adjustsFontSizeToFit) return <ShrinkingText {...text} style={ownStyle} minScale={minimumFontScale} />;
  return <PlainText {...text} style={ownStyle} />;
}

/** Reduces the font size, but not below `minScale`, until the text fits its width without breaks within words. */
function ShrinkingText({ minScale, ...text }: TextProps & { minScale: number }) {
  const ref = useRef<ComponentRef<typeof NativeText>>(null);
  const visibility = use(ScreenVisibilityContext);
  const fontSize = StyleSheet.flatten(text.style)?.fontSize ?? 14;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text must be measured again
  useLayoutEffect(
    () => shrinkToFit(ref.current as unknown as HTMLElement, { fontSize, minScale }, visibility),
    [fontSize, minScale, text.children, visibility],
  );
  return <PlainText {...text} ref={ref} />;
}
