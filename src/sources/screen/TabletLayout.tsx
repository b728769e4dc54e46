import { useState } from 'react';
import { StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { clamp } from '#/core/values/numbers';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import type { LayoutProps } from './PhoneLayout';
import { FadingArt, MetaLine, TitleHeading } from './SourcesTitle';
import { sentencePrefixes } from './sourcesHeaderText';

const LINE_HEIGHT = 22;
/** Outside the style sheet, which would scale the line height on tablets. `SourcesSynopsis` relies on this value. */
const LINES = { lineHeight: LINE_HEIGHT };
const SYNOPSIS_GAP = 14;
/** In characters. More than any column can show. */
const MAX_SYNOPSIS_LENGTH = 3000;

/** The title in a column at the left, and the list beside it. */
export function TabletLayout({ header, filterRow, renderList }: LayoutProps) {
  const window = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const [fixedHeight, setFixedHeight] = useState(0);
  const columnWidth = Math.round(clamp(window.width * 0.38, 300, 440));
  const width = columnWidth - 56;
  const padding = { paddingTop: insets.top + 60, paddingBottom: insets.bottom + 24 };
  const artHeight = Math.round(Math.min(window.height * 0.3, (width * 9) / 16));
  const synopsisRoom = window.height - padding.paddingTop - padding.paddingBottom - fixedHeight - SYNOPSIS_GAP;

  return (
    <View style={styles.page}>
      <View style={[styles.column, { width: columnWidth, gap: SYNOPSIS_GAP }, padding]}>
        <View onLayout={(event) => setFixedHeight(event.nativeEvent.layout.height)} style={[styles.fixed, { width }]}>
          {header.art && window.height >= 560 && (
            <View style={[styles.artCard, { width, height: artHeight }]}>
              <FadingArt key={header.art} uri={header.art} style={StyleSheet.absoluteFill} />
            </View>
          )}
          <TitleHeading header={header} width={Math.min(360, width)} height={110} />
          <MetaLine text={header.episodeLine} resumeText="" lines={2} style={styles.episode} />
          <MetaLine text={header.metaLine} resumeText={header.resumeText} lines={2} />
        </View>
        {header.synopsis !== '' && (
          <SourcesSynopsis key={header.synopsis} text={header.synopsis} width={width} maxHeight={synopsisRoom} />
        )}
      </View>
      <View style={[styles.listArea, { paddingTop: insets.top + 12 }]}>
        <View style={styles.list}>
          <View style={styles.filterRow}>{filterRow}</View>
          {renderList(4)}
        </View>
      </View>
    </View>
  );
}

/** Shows as many whole sentences as fit. Measures each possible cut in a hidden view. */
function SourcesSynopsis({ text, width, maxHeight }: { text: string; width: number; maxHeight: number }) {
  const cuts = sentencePrefixes(text.slice(0, MAX_SYNOPSIS_LENGTH));
  const [heights, setHeights] = useState<Record<number, number>>({});
  const lineHeight = LINE_HEIGHT * useWindowDimensions().fontScale;
  const rows = Math.floor(maxHeight / lineHeight);
  const isMeasured = cuts.every((_, index) => index in heights);
  const shown = cuts.findLast((_, index) => heights[index]! <= maxHeight) ?? cuts[0];
  return (
    <View style={{ width }}>
      {isMeasured && rows >= 1 && (
        <Text selectable style={[styles.synopsis, LINES, styles.shown, { maxHeight: rows * lineHeight }]}>
          {shown}
        </Text>
      )}
      <View aria-hidden style={styles.unseen}>
        {cuts.map((cut, index) => (
          <Text
            key={cut.length}
            onLayout={({ nativeEvent }) => setHeights((last) => ({ ...last, [index]: nativeEvent.layout.height }))}
            style={[styles.synopsis, LINES]}
          >
            {cut}
          </Text>
        ))}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, flexDirection: 'row' },
  column: { alignItems: 'center', justifyContent: 'center' },
  fixed: { alignItems: 'center', gap: 10 },
  artCard: { borderRadius: radius.xl, backgroundColor: 'rgba(255,255,255,0.05)', overflow: 'hidden' },
  episode: { color: colors.text, fontSize: 16, lineHeight: 22, fontWeight: '700' },
  synopsis: { color: colors.textSecondary, fontSize: 13, textAlign: 'center' },
  shown: { overflow: 'hidden' },
  unseen: { height: 0, overflow: 'hidden' },
  listArea: { flex: 1, alignItems: 'center', paddingEnd: 8 },
  list: { flex: 1, width: '100%', maxWidth: 860 },
  filterRow: { paddingBottom: 6 },
});
