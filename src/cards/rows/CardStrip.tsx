import { type ComponentRef, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { type NativeScrollEvent, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { isRightToLeft } from '#/platform/device/locales';
import { useReducedMotion } from '#/platform/device/motion';
import { horizontalOffsetOf, revealFocused } from '#/platform/input/focus';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { focusInsets } from '#/platform/views/viewStyles';
import { StripArrows } from './StripArrows';
import { isSameView, offsetAfterPage, stripLength, stripView } from './stripWindow';

interface CardStripProps<Item> {
  title: string;
  items: readonly Item[];
  keyOf: (item: Item, index: number) => string;
  renderCard: (item: Item, index: number) => ReactNode;
  cardWidth: number;
  /** Height of the tallest card. */
  height: number;
  /** Height of the images, on which the arrows are centred. */
  pictureHeight: number;
  gap: number;
  edgePadding: number;
  /** The row scrolls back to its start when this changes. */
  leadKey?: string;
  /** Called when the last card is nearly visible, once for each list. */
  onEndReached?: () => void;
}

/** Space for the focus outline, which the scroll view would clip. */
const FOCUS_ROOM = 4;

/** Duration of the scroll to another page. Pressing an arrow again during it scrolls one page further. */
const PAGE_MS = 600;

/** Scroll offset of each list, since rows far off screen are unmounted and must return to their position. */
const offsets = new WeakMap<object, number>();

/**
 * A horizontal list of cards of equal width, which renders only those near the viewport. Positions are calculated
 * rather than measured, so dozens of rows on a screen stay cheap.
 */
export function CardStrip<Item>(props: CardStripProps<Item>) {
  const { title, items, keyOf, renderCard, cardWidth, height, pictureHeight, gap, edgePadding, leadKey } = props;
  const { width: windowWidth } = useWindowDimensions();
  const frame = useRef<ComponentRef<typeof View>>(null);
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const [isHovered, setHovered] = useState(false);
  // Until the row is measured, it counts as wide as the window: too many cards are better than a gap.
  const [place, setPlace] = useState(() => ({ offset: offsets.get(items) ?? 0, width: windowWidth, windowWidth }));
  if (place.windowWidth !== windowWidth) setPlace({ ...place, width: windowWidth, windowWidth });
  const isStill = useReducedMotion();

  const geometry = { count: items.length, cardWidth, gap, edgePadding, width: place.width };
  const view = stripView(place.offset, geometry);

  const endReachedAt = view.end === items.length ? items : null;
  const emitEndReached = useEffectEvent(() => props.onEndReached?.());
  useEffect(() => {
    if (endReachedAt) emitEndReached();
  }, [endReachedAt]);

  const scrollTo = (offset: number, animated: boolean) =>
    scroller.current?.scrollTo({ x: isRightToLeft() ? -offset : offset, animated });
  const heading = useRef({ offset: 0, until: 0 });
  const turnPage = (way: 1 | -1) => {
    const now = Date.now();
    const from = now < heading.current.until ? heading.current.offset : horizontalOffsetOf(scroller.current);
    heading.current = { offset: offsetAfterPage(from, way, geometry), until: now + PAGE_MS };
    scrollTo(heading.current.offset, !isStill);
  };
  const returnToPlace = useEffectEvent(() => {
    if (place.offset > 0) scrollTo(place.offset, false);
  });
  useLayoutEffect(() => returnToPlace(), []);

  const shownLead = useRef(leadKey);
  useLayoutEffect(() => {
    if (shownLead.current !== leadKey) scroller.current?.scrollTo({ x: 0, animated: false });
    shownLead.current = leadKey;
  }, [leadKey]);

  // `items` is a new array when the list has grown, so its offset is stored again.
  const lastOffset = useRef(place.offset);
  useEffect(() => void offsets.set(items, lastOffset.current), [items]);
  const follow = (offset: number, width: number) => {
    lastOffset.current = offset;
    offsets.set(items, offset);
    if (!isSameView(view, stripView(offset, { ...geometry, width }))) setPlace({ offset, width, windowWidth });
  };
  const onScroll = ({ contentOffset, layoutMeasurement }: NativeScrollEvent) =>
    follow(Math.abs(contentOffset.x), layoutMeasurement.width);
  // Renders the next cards at once: key presses can be faster than scroll events, and focus can't move to a card that
  // isn't rendered.
  const onFocus = (card: unknown) => {
    revealFocused(card);
    follow(horizontalOffsetOf(scroller.current), place.width);
  };

  const onPointerOver = (pointer: string) => {
    if (pointer !== 'mouse' || isHovered) return;
    setHovered(true);
    frame.current?.measure((_x, _y, width) => setPlace((last) => (last.width === width ? last : { ...last, width })));
  };

  return (
    <View
      ref={frame}
      // `onPointerEnter` doesn't fire if the row appears beneath the mouse.
      onPointerOver={({ nativeEvent }) => onPointerOver(nativeEvent.pointerType)}
      onPointerLeave={() => setHovered(false)}
      onFocus={({ target }) => onFocus(target)}
    >
      <ScrollView
        ref={scroller}
        {...FOCUS_ROW}
        role="list"
        horizontal
        showsHorizontalScrollIndicator={false}
        scrollEventThrottle={16}
        style={[styles.scroller, focusInsets({ sides: edgePadding })]}
        onScroll={({ nativeEvent }) => onScroll(nativeEvent)}
        contentContainerStyle={{
          width: stripLength(geometry),
          height: height + 2 * FOCUS_ROOM,
          paddingVertical: FOCUS_ROOM,
          alignItems: 'flex-start',
          paddingStart: edgePadding + view.first * (cardWidth + gap),
          columnGap: gap,
        }}
      >
        {items.slice(view.first, view.end).map((item, index) => (
          // Orca reads a row in circles if buttons disappear at its start, but not if list items do.
          <View key={keyOf(item, view.first + index)} role="listitem">
            {renderCard(item, view.first + index)}
          </View>
        ))}
      </ScrollView>
      {isHovered && (
        <StripArrows
          title={title}
          centerY={pictureHeight / 2}
          before={view.before}
          after={view.after}
          onMove={turnPage}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ scroller: { marginVertical: -FOCUS_ROOM } });
