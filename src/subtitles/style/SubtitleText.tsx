import { StyleSheet, Text, type TextStyle, View } from 'react-native';
import { type SubtitleStyle, subtitleRgba } from '#/core/settings/values/subtitleStyle';
import { deviceFont, textShadow } from '#/platform/views/text/textLooks';
import { radius } from '#/ui/theme/layoutTokens';
import { BOX_PADDING, subtitleEdgeRecipe } from './subtitleLook';

const FAMILIES: ReadonlyMap<string, string> = new Map([
  ['bold', 'sans-serif'],
  ['condensed', 'sans-serif-condensed'],
  ['script', 'cursive'],
]);

export const phoneSubtitleFont = (fontFamily: string): TextStyle => ({
  ...deviceFont(FAMILIES.get(fontFamily) ?? fontFamily),
  fontWeight: fontFamily === 'bold' ? '700' : '400',
});

interface SubtitleTextProps {
  text: string;
  style: SubtitleStyle;
  fontPx: number;
}

/** A block of lines. Each line is a text of its own, so that it follows the direction of its script. */
export function SubtitleText({ text, style, fontPx }: SubtitleTextProps) {
  const { shadow, copies } = subtitleEdgeRecipe(style, fontPx);
  const lineHeight = fontPx * style.lineHeight;
  const look = [
    styles.line,
    phoneSubtitleFont(style.fontFamily),
    { fontSize: fontPx, lineHeight, minHeight: lineHeight },
  ];
  const fill = { backgroundColor: subtitleRgba(style.backgroundColor, style.backgroundOpacity) };
  const hasBands = style.backgroundStyle === 'box';
  const lines = text.split('\n');
  return (
    <View style={[styles.block, !hasBands && styles.padded, style.backgroundStyle === 'window' && fill]}>
      {lines.map((line, index) => (
        <View
          // biome-ignore lint/suspicious/noArrayIndexKey: two lines may read the same
          key={index}
          style={[
            styles.row,
            hasBands && [styles.band, fill, index === 0 && styles.first, index === lines.length - 1 && styles.last],
          ]}
        >
          <View>
            {copies.map(({ x, y, color }) => (
              <Text
                key={`${x} ${y}`}
                aria-hidden
                style={[look, StyleSheet.absoluteFill, { color, transform: [{ translateX: x }, { translateY: y }] }]}
              >
                {line}
              </Text>
            ))}
            <Text
              style={[look, { color: subtitleRgba(style.textColor, style.textOpacity) }, shadow && textShadow(shadow)]}
            >
              {line}
            </Text>
          </View>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  block: { maxWidth: '100%', alignItems: 'center', borderRadius: radius.xs },
  padded: { paddingVertical: BOX_PADDING.down, paddingHorizontal: BOX_PADDING.across },
  row: { maxWidth: '100%' },
  band: { paddingHorizontal: BOX_PADDING.across },
  first: { paddingTop: BOX_PADDING.down },
  last: { paddingBottom: BOX_PADDING.down },
  line: { textAlign: 'center' },
});
