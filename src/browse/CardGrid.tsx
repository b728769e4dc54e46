import { LegendList, type LegendListRef } from '@legendapp/list/react-native';
import {
  Fragment,
  type ReactElement,
  type ReactNode,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { focusInsets, OWN_LAYER } from '#/platform/views/viewStyles';
import { tabBarClearance } from '#/ui/layout/tabBarSize';
import type { useSnowScroll } from '#/ui/winter/WinterSnow';

export type ScrollProps = ReturnType<typeof useSnowScroll>['scrollProps'];

export interface CardGridProps<Item> {
  items: readonly Item[];
  keyOf: (item: Item) => string;
  renderCard: (item: Item) => ReactNode;
  columns: number;
  cardWidth: number;
  /** Of a card with its texts and the room below them. */
  rowHeight: number;
  gap: number;
  /** Room for what floats over the grid's top. */
  top?: number;
  /** Another one leads back to the top, which costs far less than a new grid. */
  contentKey?: string;
  /** For cards that come and go while someone types. */
  lowPriority?: boolean;
  header?: ReactElement | null;
  footer?: ReactElement | null;
  onEndReached?: () => void;
  /** Nothing is on its way, and more could be asked for. */
  canAskOn?: boolean;
  scrollProps?: ScrollProps;
}

/** Room for the line around the card that has the keyboard. */
const FOCUS_ROOM = 4;

function inRows<Item>(items: readonly Item[], columns: number): Item[][] {
  const count = Math.ceil(items.length / columns);
  return Array.from({ length: count }, (_, row) => items.slice(row * columns, (row + 1) * columns));
}

/** The list draws its rows at once, whatever else waits. What stands in this follows, and gives way to keys. */
function LowPriority({ children }: { children: ReactNode }) {
  return useDeferredValue(children, null);
}

/** Cards of one size, of which only the rows near the window exist. It scrolls across the whole window's width. */
export function CardGrid<Item>(props: CardGridProps<Item>) {
  const { items, keyOf, renderCard, columns, cardWidth, rowHeight, gap, top = 0 } = props;
  const { contentKey, header, footer, onEndReached, canAskOn = false, scrollProps } = props;
  const window = useWindowDimensions();
  const clearance = tabBarClearance(useSafeAreaInsets().bottom);
  const list = useRef<LegendListRef>(null);
  const shownKey = useRef(contentKey);
  useEffect(() => {
    if (shownKey.current !== contentKey) void list.current?.scrollToOffset({ offset: 0, animated: false });
    shownKey.current = contentKey;
  }, [contentKey]);
  // Cards of another size need a new list, which begins at the card that the last one began at.
  const firstSeen = useRef(0);
  useLayoutEffect(() => {
    const own = list.current;
    const offset = Math.floor(firstSeen.current / columns) * rowHeight;
    if (offset > 0) void own?.scrollToOffset({ offset, animated: false });
    return () => {
      firstSeen.current = Math.round((own?.getState().scroll ?? 0) / rowHeight) * columns;
    };
  }, [columns, rowHeight]);
  const rows = inRows(items, columns);
  // The list tells of its end once, when it is scrolled there: not where it does not fill the window, and not again
  // where what came has added no row.
  const endReachedAt = useRef(-1);
  const reachEnd = () => {
    endReachedAt.current = rows.length;
    onEndReached?.();
  };
  const isShort = top + rows.length * rowHeight < window.height;
  const askOn = useEffectEvent((mustFill: boolean) => {
    if (mustFill || endReachedAt.current === rows.length) onEndReached?.();
  });
  // A choice among what is there can leave the window half empty.
  useEffect(() => {
    if (canAskOn) askOn(isShort);
  }, [canAskOn, isShort]);
  const row = { width: columns * cardWidth + (columns - 1) * gap, height: rowHeight, columnGap: gap };
  const Cards = props.lowPriority ? LowPriority : Fragment;
  const renderRow = ({ item: cards }: { item: Item[] }) => (
    <View style={[styles.row, row]}>
      <Cards>
        {cards.map((item) => (
          <Fragment key={keyOf(item)}>{renderCard(item)}</Fragment>
        ))}
      </Cards>
    </View>
  );

  return (
    <LegendList
      key={`${columns} ${rowHeight}`}
      {...scrollProps}
      ref={list}
      data={rows}
      // The list draws a row again only when it, or this, has changed.
      extraData={renderRow}
      keyExtractor={(_, place) => String(place)}
      renderItem={renderRow}
      getFixedItemSize={() => rowHeight}
      estimatedListSize={window}
      drawDistance={rowHeight}
      onEndReached={reachEnd}
      onEndReachedThreshold={0.6}
      showsVerticalScrollIndicator={false}
      keyboardShouldPersistTaps="handled"
      style={[styles.list, focusInsets({ top, bottom: clearance })]}
      ListHeaderComponent={<View style={{ paddingTop: top + FOCUS_ROOM }}>{header}</View>}
      ListFooterComponent={<View style={{ minHeight: clearance }}>{footer}</View>}
    />
  );
}

const styles = StyleSheet.create({
  list: { flex: 1, ...OWN_LAYER },
  row: { flexDirection: 'row', alignItems: 'flex-start', alignSelf: 'center' },
});
