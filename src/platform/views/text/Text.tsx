import { type ComponentProps, type ComponentRef, use, useLayoutEffect, useRef } from 'react';
import { type Text as NativeText, StyleSheet } from 'react-native';
import { Text as PlainText } from 'react-native-web';
import { isRightToLeft } from '../../device/locales';
import { ScreenVisibilityContext } from '../navigation/screenVisibility';
import { shrinkToFit } from './shrinkToFit';
import { textDefaults } from './textDefaults';
import { directionOf, mirroredAlignment, roomForDots, withSeparateParts } from './textDirection';

type TextProps = ComponentProps<typeof NativeText>;

/** The toolkit's text does not shrink to fit. Few texts ask for that, and only they pay for it. */
export function Text({ adjustsFontSizeToFit, minimumFontScale = 0.01, style, ...props }: TextProps) {
  const isMirrored = isRightToLeft();
  const text = isMirrored
    ? { ...directionOf(props.children), ...props, children: withSeparateParts(props.children) }
    : props;
  const ownStyle = [
    textDefaults(),
    style,
    isMirrored ? mirroredAlignment(style) : roomForDots(props.children, props.numberOfLines, style),
  ];
  if (adjustsFontSizeToFit) return <ShrinkingText {...text} style={ownStyle} smallest={minimumFontScale} />;
  return <PlainText {...text} style={ownStyle} />;
}

/** Keeps a line, or in several lines each word, whole by a smaller font, down to the given share of its size. */
function ShrinkingText({ smallest, ...text }: TextProps & { smallest: number }) {
  const ref = useRef<ComponentRef<typeof NativeText>>(null);
  const visibility = use(ScreenVisibilityContext);
  const fontSize = StyleSheet.flatten(text.style)?.fontSize ?? 14;
  // biome-ignore lint/correctness/useExhaustiveDependencies: other words need another size
  useLayoutEffect(
    () => shrinkToFit(ref.current as unknown as HTMLElement, { fontSize, smallest }, visibility),
    [fontSize, smallest, text.children, visibility],
  );
  return <PlainText {...text} ref={ref} />;
}
