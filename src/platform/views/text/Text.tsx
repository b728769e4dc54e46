import { Children, type ComponentProps, type ComponentRef, type ReactNode, use, useLayoutEffect, useRef } from 'react';
import { type Text as NativeText, StyleSheet } from 'react-native';
import { Text as PlainText } from 'react-native-web';
import { isRightToLeft } from '../../device/locales';
import { ScreenVisibilityContext } from '../navigation/screenVisibility';
import { shrinkToFit } from './shrinkToFit';
import { textDefaults } from './textDefaults';
import { directionOf, ellipsisPadding, mirroredAlignment, withDirectionMarks } from './textDirection';

type TextProps = ComponentProps<typeof NativeText>;

/**
 * Puts each of several texts into its own element. When the browser translates the page, it replaces text nodes, but React
 * would update or remove the original ones. An element's only text is safe: React replaces the element's content.
 */
const separateTexts = (content: ReactNode) =>
  Array.isArray(content)
    ? Children.map(content, (part) =>
        typeof part === 'string' || typeof part === 'number' ? <span>{part}</span> : part,
      )
    : content;

/** Adds `adjustsFontSizeToFit`, which react-native-web lacks, and support for right-to-left and translated pages. */
export function Text({ adjustsFontSizeToFit, minimumFontScale = 0.01, style, ...props }: TextProps) {
  const isMirrored = isRightToLeft();
  const text = {
    ...(isMirrored && directionOf(props.children)),
    ...props,
    children: separateTexts(isMirrored ? withDirectionMarks(props.children) : props.children),
  };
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
