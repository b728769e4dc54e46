import { type ReactElement, type ReactNode, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import Animated, { useAnimatedStyle, useDerivedValue, useSharedValue } from 'react-native-reanimated';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { clamp } from '#/core/values/numbers';
import { KinzoFadeEraser } from '#/platform/views/KinzoFadeEraser';
import { FadingArt, type HeaderContent, MetaLine, TitleHeading } from './SourcesTitle';

const HERO = { height: 300, overlap: 116 };
const HERO_WITHOUT_ART = { height: 150, overlap: 40 };
const FILTER_ROW_HEIGHT = 70;
/** If the window is less tall, the artwork is hidden to leave room for the list. */
const MIN_HEIGHT_WITH_ART = 560;
const COLLAPSED_TITLE = { middle: 30, height: 40, smallestScale: 0.45 };

export interface LayoutProps {
  header: HeaderContent;
  filterRow: ReactElement;
  /** `gap` is the space above the first row. */
  renderList: (gap: number, onScrolled?: (offset: number) => void) => ReactNode;
}

/** The artwork above the list. On scroll, the header collapses until only the title and the filter chips are left. */
export function PhoneLayout({ header, filterRow, renderList }: LayoutProps) {
  const { width, height } = useWindowDimensions();
  const safeTop = useSafeAreaInsets().top;
  const [infoHeight, setInfoHeight] = useState(0);
  const [titleHeight, setTitleHeight] = useState(0);
  const scrollY = useSharedValue(0);

  const art = height >= MIN_HEIGHT_WITH_ART ? header.art : undefined;
  const hero = art ? HERO : HERO_WITHOUT_ART;
  const infoTop = hero.height - hero.overlap;
  const pinnedLine = safeTop + 40;
  const distance = Math.max(1, infoTop + infoHeight - pinnedLine);
  const titleShift = safeTop + COLLAPSED_TITLE.middle - (infoTop + titleHeight / 2 - distance);
  const titleScale = clamp(COLLAPSED_TITLE.height / (titleHeight || 1), COLLAPSED_TITLE.smallestScale, 1);

  const collapse = useDerivedValue(() => Math.min(1, Math.max(0, scrollY.get() / distance)));
  const headerMotion = useAnimatedStyle(() => ({ transform: [{ translateY: -distance * collapse.get() }] }));
  const heroMotion = useAnimatedStyle(() => ({
    opacity: 1 - collapse.get(),
    transform: [{ translateY: (distance / 2) * collapse.get() }],
  }));
  const titleMotion = useAnimatedStyle(() => ({
    transform: [{ translateY: titleShift * collapse.get() }, { scale: 1 - (1 - titleScale) * collapse.get() }],
  }));
  const metaMotion = useAnimatedStyle(() => ({ opacity: Math.max(0, 1 - collapse.get() / 0.4) }));

  return (
    <>
      <Animated.View style={[styles.header, headerMotion]}>
        <Animated.View style={[styles.untouchable, { height: hero.height, marginBottom: -hero.overlap }, heroMotion]}>
          {art && (
            <View style={StyleSheet.absoluteFill}>
              <FadingArt key={art} uri={art} style={StyleSheet.absoluteFill} />
              <View style={styles.veil} />
              <KinzoFadeEraser solid={0.4} />
            </View>
          )}
        </Animated.View>
        <View
          onLayout={(event) => setInfoHeight(event.nativeEvent.layout.height)}
          style={[styles.untouchable, styles.info]}
        >
          <Animated.View onLayout={(event) => setTitleHeight(event.nativeEvent.layout.height)} style={titleMotion}>
            <TitleHeading header={header} width={Math.min(280, width - 64)} height={64} />
          </Animated.View>
          <Animated.View style={metaMotion}>
            <MetaLine text={header.phoneMetaLine} resumeText={header.resumeText} lines={1} />
          </Animated.View>
        </View>
        <View style={styles.filterRow}>{filterRow}</View>
      </Animated.View>
      <View style={[styles.list, { top: pinnedLine + FILTER_ROW_HEIGHT }]}>
        {infoHeight > 0 && renderList(distance, (offset) => scrollY.set(Math.min(offset, distance)))}
      </View>
    </>
  );
}

const styles = StyleSheet.create({
  header: { position: 'absolute', top: 0, right: 0, left: 0, zIndex: 1, pointerEvents: 'box-none' },
  untouchable: { pointerEvents: 'none' },
  veil: {
    ...StyleSheet.absoluteFill,
    backgroundImage: 'linear-gradient(to bottom, rgba(0,0,0,0.10), rgba(0,0,0,0.25), transparent)',
  },
  info: { alignItems: 'center', gap: 8, paddingHorizontal: 32 },
  filterRow: { height: FILTER_ROW_HEIGHT, justifyContent: 'flex-end', paddingBottom: 8, pointerEvents: 'box-none' },
  list: { position: 'absolute', right: 0, bottom: 0, left: 0 },
});
