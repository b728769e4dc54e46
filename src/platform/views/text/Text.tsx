import {
  type ComponentProps,
  type ComponentRef,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { type Text as NativeText, StyleSheet } from 'react-native';
import { Text as PlainText } from 'react-native-web';
import { isRightToLeft } from '../../device/locales';
import { textFont } from './textDefaults';
import { directionOf, mirroredAlignment, withSeparateFacts } from './textDirection';

type TextProps = ComponentProps<typeof NativeText>;

/** The toolkit's text does not shrink to fit. Few texts ask for that, and only they pay for it. */
export function Text({ adjustsFontSizeToFit, minimumFontScale = 0.01, style, ...props }: TextProps) {
  const isMirrored = isRightToLeft();
  const text = isMirrored
    ? { ...directionOf(props.children), ...props, children: withSeparateFacts(props.children) }
    : props;
  const ownStyle = [textFont(), style, isMirrored && mirroredAlignment(style)];
  if (adjustsFontSizeToFit) return <ShrinkingText {...text} style={ownStyle} smallest={minimumFontScale} />;
  return <PlainText {...text} style={ownStyle} />;
}

/** Keeps a text of one line whole by a smaller font, down to the given share of its size. */
function ShrinkingText({ smallest, style, ...text }: TextProps & { smallest: number }) {
  const ref = useRef<ComponentRef<typeof NativeText>>(null);
  const [scale, setScale] = useState(1);
  const fontSize = StyleSheet.flatten(style)?.fontSize ?? 14;

  const fit = () => {
    const element = ref.current as HTMLElement | null;
    if (!element) return;
    const content = document.createRange();
    content.selectNodeContents(element);
    const needed = content.getBoundingClientRect().width / scale;
    // At its full size the element takes all the room that it can get.
    const drawn = element.style.fontSize;
    element.style.fontSize = `${fontSize}px`;
    const room = element.getBoundingClientRect().width;
    element.style.fontSize = drawn;
    if (needed > 0 && room > 0) setScale(Math.max(smallest, Math.min(1, Math.floor((room / needed) * 100) / 100)));
  };

  useLayoutEffect(fit);
  const fitAgain = useEffectEvent(fit);
  useEffect(() => {
    const room = (ref.current as HTMLElement | null)?.parentElement;
    const sizes = new ResizeObserver(() => fitAgain());
    if (room) sizes.observe(room);
    const onFonts = () => fitAgain();
    document.fonts.addEventListener('loadingdone', onFonts);
    return () => {
      sizes.disconnect();
      document.fonts.removeEventListener('loadingdone', onFonts);
    };
  }, []);

  return <PlainText {...text} ref={ref} style={scale < 1 ? [style, { fontSize: fontSize * scale }] : style} />;
}
