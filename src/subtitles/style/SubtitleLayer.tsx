import { useState } from 'react';
import { type LayoutChangeEvent, StyleSheet, Text, View } from 'react-native';
import { type SubtitleLayout, type SubtitleStyle, subtitleLayout } from '#/core/settings/values/subtitleStyle';
import { excludeFromTranslation } from '#/platform/views/viewStyles';
import type { CueText } from '../cues/subtitleCues';
import { phoneSubtitleFont, SubtitleText } from './SubtitleText';
import { type SubtitleDraftStore, useSubtitleDraft } from './subtitleDraft';
import { fittedFontPx, MEASURED_FONT_PX, ROW_PADDING, styleExampleBottomPx } from './subtitleLook';

interface LiveSubtitleLayerProps {
  store: SubtitleDraftStore;
  cue: CueText;
  style: SubtitleStyle;
  /** The stored layout. A draft in `store` overrides it. */
  layout: SubtitleLayout;
  safeBottom?: number;
  safeTop?: number;
  /** Width that a side panel covers. */
  rightInset?: number;
  onHeight?: (height: number) => void;
  /** Shrinks the bottom text until no line wraps. */
  fitLines?: boolean;
  /** The bottom text stays above controls of this height. */
  controlsHeight?: number;
}

/** Limits the text, since a file can put all of it into one cue. */
const MAX_LINES = 24;
const MAX_CHARACTERS = 2000;
const drawable = (text: string) => text.slice(0, MAX_CHARACTERS).split('\n', MAX_LINES).join('\n');

/** Covers the picture, and shows the current subtitles at its bottom and top. Its height determines the font size. */
export function LiveSubtitleLayer(props: LiveSubtitleLayerProps) {
  const { store, cue, style, safeBottom = 0, safeTop = 0, rightInset = 0, controlsHeight = 0, onHeight } = props;
  const layout = useSubtitleDraft(store).layout ?? props.layout;
  const [size, setSize] = useState({ width: 0, height: 0 });
  const { fontPx, bottomPx } = subtitleLayout({
    screenHeightPx: size.height,
    screen: 'phone',
    safeBottomPx: safeBottom,
    ...layout,
  });

  function measure({ nativeEvent }: LayoutChangeEvent) {
    const { width, height } = nativeEvent.layout;
    if (Math.abs(width - size.width) >= 0.5 || Math.abs(height - size.height) >= 0.5) setSize({ width, height });
    onHeight?.(height);
  }

  return (
    <View ref={excludeFromTranslation} style={styles.layer} onLayout={measure}>
      {size.height > 0 && !!cue.top && (
        <View testID="subtitle-top" style={[styles.row, { end: rightInset, top: Math.max(bottomPx, safeTop) }]}>
          <SubtitleText text={drawable(cue.top)} style={style} fontPx={fontPx} />
        </View>
      )}
      {size.height > 0 && !!cue.bottom && (
        <View
          testID="subtitle-bottom"
          style={[styles.row, { end: rightInset, bottom: styleExampleBottomPx(size.height, bottomPx, controlsHeight) }]}
        >
          {props.fitLines ? (
            <FittedText
              key={`${style.fontFamily}|${cue.bottom}`}
              text={cue.bottom}
              style={style}
              fontPx={fontPx}
              rowWidth={size.width - rightInset}
            />
          ) : (
            <SubtitleText text={drawable(cue.bottom)} style={style} fontPx={fontPx} />
          )}
        </View>
      )}
    </View>
  );
}

interface FittedTextProps {
  text: string;
  style: SubtitleStyle;
  fontPx: number;
  rowWidth: number;
}

/** Renders nothing until a hidden copy has been measured, so that the text never appears at a wrong size. */
function FittedText({ text, style, fontPx, rowWidth }: FittedTextProps) {
  const [width, setWidth] = useState(0);
  return (
    <>
      <View aria-hidden style={styles.unseen}>
        <Text
          style={[phoneSubtitleFont(style.fontFamily), styles.measured]}
          onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        >
          {text}
        </Text>
      </View>
      {width > 0 && <SubtitleText text={text} style={style} fontPx={fittedFontPx(fontPx, rowWidth, width)} />}
    </>
  );
}

const styles = StyleSheet.create({
  layer: { position: 'absolute', inset: 0, pointerEvents: 'none' },
  row: { position: 'absolute', start: 0, alignItems: 'center', paddingHorizontal: ROW_PADDING },
  unseen: { position: 'absolute', start: -60_000, width: 50_000, alignItems: 'flex-start', opacity: 0 },
  measured: { fontSize: MEASURED_FONT_PX },
});
