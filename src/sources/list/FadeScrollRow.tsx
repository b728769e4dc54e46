import { Children, isValidElement, type ReactNode, useState } from 'react';
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import Animated, { interpolate, type SharedValue, useAnimatedStyle, useSharedValue } from 'react-native-reanimated';
import { isRightToLeft } from '#/platform/device/locales';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { scrollSidewaysByWheel } from '#/platform/input/sidewaysWheel';

const FADE_WIDTH = 56;
const MIN_OPACITY = 0.18;

interface FadeScrollRowProps {
  style?: StyleProp<ViewStyle>;
  contentContainerStyle?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** A horizontally scrolling row. Items cut off at its edges are dimmed, to show that there is more. */
export function FadeScrollRow({ style, contentContainerStyle, children }: FadeScrollRowProps) {
  const offset = useSharedValue(0);
  const [rowWidth, setRowWidth] = useState(0);
  const [contentWidth, setContentWidth] = useState(0);
  return (
    <View {...FOCUS_ROW} style={style}>
      <ScrollView
        ref={scrollSidewaysByWheel}
        horizontal
        showsHorizontalScrollIndicator={false}
        scrollEventThrottle={16}
        onScroll={(event) => offset.set(event.nativeEvent.contentOffset.x)}
        onLayout={(event) => setRowWidth(event.nativeEvent.layout.width)}
        onContentSizeChange={setContentWidth}
        contentContainerStyle={contentContainerStyle}
      >
        {Children.toArray(children).map((child, index) => (
          <FadingItem
            key={isValidElement(child) ? child.key : index}
            offset={offset}
            rowWidth={rowWidth}
            contentWidth={contentWidth}
          >
            {child}
          </FadingItem>
        ))}
      </ScrollView>
    </View>
  );
}

interface FadingItemProps {
  offset: SharedValue<number>;
  rowWidth: number;
  contentWidth: number;
  children: ReactNode;
}

function FadingItem({ offset, rowWidth, contentWidth, children }: FadingItemProps) {
  const [{ x, width }, setPlace] = useState({ x: 0, width: 0 });
  // Left edge of the visible part at offset 0. Right-to-left rows start at the right end, with negative offsets.
  const leftAtRest = isRightToLeft() ? contentWidth - rowWidth : 0;
  const fade = useAnimatedStyle(() => {
    if (rowWidth === 0 || width === 0 || contentWidth <= rowWidth) return { opacity: 1 };
    const length = Math.min(FADE_WIDTH, width);
    const rowLeft = leftAtRest + offset.get();
    const whollyIn = x + width - rowWidth;
    const right = interpolate(rowLeft, [whollyIn - length, whollyIn], [MIN_OPACITY, 1], 'clamp');
    const left = interpolate(rowLeft, [x, x + length], [1, MIN_OPACITY], 'clamp');
    return { opacity: right * left };
  });
  return (
    <Animated.View onLayout={(event) => setPlace(event.nativeEvent.layout)} style={[styles.item, fade]}>
      {children}
    </Animated.View>
  );
}

const styles = StyleSheet.create({ item: { justifyContent: 'center' } });
