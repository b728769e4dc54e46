import { type ComponentRef, type ReactNode, useEffect, useRef, useState } from 'react';
import { ScrollView, Text, View } from 'react-native';
import { StripArrows } from '#/cards/rows/StripArrows';
import { isRightToLeft } from '#/platform/device/locales';
import { useReducedMotion } from '#/platform/device/motion';
import { horizontalOffsetOf } from '#/platform/input/focus';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useDetailsLayout } from './detailsLayout';
import { seasonPillScrollX } from './episodes/titleEpisodes';

export interface SeasonTab {
  season: number;
  label: string;
  /** Shown after the label. Screen readers read `markText` instead. */
  mark?: ReactNode;
  markText?: string;
}

interface SeasonStripProps {
  /** Accessible name of the strip. */
  title: string;
  tabs: readonly SeasonTab[];
  current: number;
  onPick: (season: number) => void;
}

const TAB_HEIGHT = 36;
/** Space for the focus ring. */
const FOCUS_ROOM = 4;

/** Scrollable season tabs, with the current one centred. Like rows of cards, they extend to the window's edge. */
export function SeasonStrip({ title, tabs, current, onPick }: SeasonStripProps) {
  const styles = useThemedStyles(themedStyles);
  const { edge } = useDetailsLayout();
  const isStill = useReducedMotion();
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const currentTab = useRef<ComponentRef<typeof View>>(null);
  const centred = useRef(current);
  const [width, setWidth] = useState(0);
  const [contentWidth, setContentWidth] = useState(0);
  /** Scroll offset while a mouse is over the strip, which then shows arrows. */
  const [hoverOffset, setHoverOffset] = useState<number | null>(null);
  /** The end of the last tab. Only the padding after it may be cut off. */
  const tabsEnd = contentWidth - edge;

  useEffect(() => {
    if (width === 0) return;
    const animated = centred.current !== current && !isStill;
    centred.current = current;
    if (tabsEnd <= width) {
      scroller.current?.scrollTo({ x: 0, animated });
      return;
    }
    // Measured each time, since the tab moves when an earlier one gets its `mark`.
    currentTab.current?.measure((x, _y, tabWidth) => {
      const fromLeft = seasonPillScrollX(x, tabWidth, width, contentWidth);
      scroller.current?.scrollTo({ x: isRightToLeft() ? fromLeft - (contentWidth - width) : fromLeft, animated });
    });
  }, [current, width, contentWidth, tabsEnd, isStill]);

  const turnPage = (way: 1 | -1) => {
    const offset = horizontalOffsetOf(scroller.current) + way * 0.8 * width;
    scroller.current?.scrollTo({ x: isRightToLeft() ? -offset : offset, animated: !isStill });
  };

  return (
    <View
      // Not `onPointerEnter`, which React doesn't fire for a strip that appears under a resting mouse.
      onPointerOver={({ nativeEvent }) => {
        if (nativeEvent.pointerType === 'mouse') setHoverOffset(horizontalOffsetOf(scroller.current));
      }}
      onPointerLeave={() => setHoverOffset(null)}
      style={{ marginHorizontal: -edge }}
    >
      <ScrollView
        ref={scroller}
        horizontal
        role="tablist"
        aria-label={title}
        showsHorizontalScrollIndicator={false}
        scrollEventThrottle={100}
        onScroll={() => {
          if (hoverOffset !== null) setHoverOffset(horizontalOffsetOf(scroller.current));
        }}
        onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        onContentSizeChange={setContentWidth}
        style={{ marginVertical: -FOCUS_ROOM }}
      >
        {/* Not the content container's padding, since `onContentSizeChange` isn't called when only that changes. */}
        <View style={[styles.tabs, { paddingHorizontal: edge }]}>
          {tabs.map(({ season, label, mark, markText }) => (
            <View key={season} ref={season === current ? currentTab : undefined}>
              <NimboPressable
                role="tab"
                aria-selected={season === current}
                aria-label={markText ? `${label}, ${markText}` : label}
                haptic="selection"
                onPress={() => onPick(season)}
                style={[styles.tab, season === current && styles.currentTab]}
              >
                <Text style={[styles.label, season === current && styles.currentLabel]}>{label}</Text>
                {mark}
              </NimboPressable>
            </View>
          ))}
        </View>
      </ScrollView>
      {hoverOffset !== null && (
        <StripArrows
          title={title}
          centerY={TAB_HEIGHT / 2}
          before={hoverOffset > 1}
          after={hoverOffset + width < tabsEnd - 1}
          onMove={turnPage}
        />
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  tabs: { flexDirection: 'row', gap: 8, paddingVertical: FOCUS_ROOM },
  tab: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 7,
    height: TAB_HEIGHT,
    paddingHorizontal: 16,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  currentTab: { backgroundColor: colors.primary },
  label: { color: colors.textSecondary, fontSize: 14, fontWeight: '600' },
  currentLabel: { color: colors.textDark, fontWeight: '800' },
}));
