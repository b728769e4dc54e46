import {
  type ComponentRef,
  Fragment,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { type NativeScrollEvent, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { isRightToLeft } from '#/platform/device/locales';
import { useReducedMotion } from '#/platform/device/motion';
import { horizontalOffsetOf, revealFocused } from '#/platform/input/focus';
import { FOCUS_ROW } from '#/platform/input/focusGroups';
import { focusInsets } from '#/platform/views/viewStyles';
import { StripArrows } from './StripArrows';
import { isSameView, offsetAfterPage, stripLength, stripView } from './stripWindow';

interface CardStripProps<Item> {
  /** What the row is called. */
  title: string;
  items: readonly Item[];
  keyOf: (item: Item, place: number) => string;
  renderCard: (item: Item, place: number) => ReactNode;
  cardWidth: number;
  /** Of the tallest card. */
  height: number;
  /** Of the pictures alone: the arrows stand on their middle. */
  pictureHeight: number;
  gap: number;
  edgePadding: number;
  /** Another one brings the row back to its start. */
  leadKey?: string | undefined;
  /** The last card has come near the window. Told anew for each list. */
  onEndReached?: (() => void) | undefined;
}

/** Room for the line around the card that has the keyboard, which the scroller would cut off. */
const FOCUS_ROOM = 4;

/** How long a page takes to go by. Who presses an arrow again meanwhile means the page after it. */
const PAGE_MS = 600;

/** Where each list was left: a row far from the window is taken down, and comes back as it was. */
const offsets = new WeakMap<object, number>();

/**
 * A row of cards of one width, of which only those near the window exist. It knows every card's place without measuring
 * any, which keeps it cheap where a screen holds dozens of rows.
 */
export function CardStrip<Item>(props: CardStripProps<Item>) {
  const { title, items, keyOf, renderCard, cardWidth, height, pictureHeight, gap, edgePadding, leadKey } = props;
  const { width: windowWidth } = useWindowDimensions();
  const frame = useRef<ComponentRef<typeof View>>(null);
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const [isHovered, setHovered] = useState(false);
  // The row is taken to be as wide as the window until it tells: too many cards are better than a gap.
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

  // A list that has grown is another one.
  const lastOffset = useRef(place.offset);
  useEffect(() => void offsets.set(items, lastOffset.current), [items]);
  const follow = (offset: number, width: number) => {
    lastOffset.current = offset;
    offsets.set(items, offset);
    if (!isSameView(view, stripView(offset, { ...geometry, width }))) setPlace({ offset, width, windowWidth });
  };
  const onScroll = ({ contentOffset, layoutMeasurement }: NativeScrollEvent) =>
    follow(Math.abs(contentOffset.x), layoutMeasurement.width);
  // At once: keys can come faster than frames, and an arrow key finds no card that does not exist yet.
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
      // Nobody is told that the mouse has entered what came up beneath it.
      onPointerOver={({ nativeEvent }) => onPointerOver(nativeEvent.pointerType)}
      onPointerLeave={() => setHovered(false)}
      onFocus={({ target }) => onFocus(target)}
    >
      <ScrollView
        ref={scroller}
        {...FOCUS_ROW}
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
          <Fragment key={keyOf(item, view.first + index)}>{renderCard(item, view.first + index)}</Fragment>
        ))}
      </ScrollView>
      {isHovered && (
        <StripArrows
          title={title}
          middle={pictureHeight / 2}
          before={view.before}
          after={view.after}
          onMove={turnPage}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ scroller: { marginVertical: -FOCUS_ROOM } });
