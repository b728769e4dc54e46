import { LegendList, type LegendListRef } from '@legendapp/list/react-native';
import {
  type ComponentRef,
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
import { ignoreEarlyPresses } from '#/platform/input/presses';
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
  /** Height of a card with its texts and the gap below. */
  rowHeight: number;
  gap: number;
  /** Height of the heading that floats over the grid. */
  top?: number;
  /** Identifies the list of items. A change scrolls to the top, which is cheaper than remounting the grid. */
  contentKey?: string;
  /** Renders cards with low priority, for lists that change while the user types. */
  lowPriority?: boolean;
  header?: ReactElement | null;
  footer?: ReactElement | null;
  onEndReached?: () => void;
  /** More items are available, and none are loading. */
  canLoadMore?: boolean;
  scrollProps?: ScrollProps;
}

/** Padding for a focused card's outline. */
const FOCUS_ROOM = 4;

function inRows<Item>(items: readonly Item[], columns: number): Item[][] {
  const count = Math.ceil(items.length / columns);
  return Array.from({ length: count }, (_, row) => items.slice(row * columns, (row + 1) * columns));
}

/** The list renders its rows synchronously. Deferring their content keeps typing responsive. */
function LowPriority({ children }: { children: ReactNode }) {
  return useDeferredValue(children, null);
}

interface RowCardsProps<Item> extends Pick<CardGridProps<Item>, 'keyOf' | 'renderCard'> {
  cards: readonly Item[];
}

/**
 * Search results are sorted again whenever an add-on responds. A card that replaces another one ignores presses for a
 * moment, since the user may have aimed at the earlier card.
 */
function RowCards<Item>({ cards, keyOf, renderCard }: RowCardsProps<Item>) {
  const views = useRef<(ComponentRef<typeof View> | null)[]>([]);
  const lastKeys = useRef<readonly string[]>([]);
  useLayoutEffect(() => {
    const keys = cards.map(keyOf);
    lastKeys.current.forEach((lastKey, column) => {
      const view = views.current[column];
      if (view && keys[column] !== lastKey) ignoreEarlyPresses(view);
    });
    lastKeys.current = keys;
  }, [cards, keyOf]);
  return cards.map((item, column) => (
    <View
      key={keyOf(item)}
      ref={(view) => {
        views.current[column] = view;
      }}
    >
      {renderCard(item)}
    </View>
  ));
}

/** A virtualized grid of equally sized cards. */
export function CardGrid<Item>(props: CardGridProps<Item>) {
  const { items, keyOf, renderCard, columns, cardWidth, rowHeight, gap, top = 0 } = props;
  const { contentKey, header, footer, onEndReached, canLoadMore = false, scrollProps } = props;
  const window = useWindowDimensions();
  const clearance = tabBarClearance(useSafeAreaInsets().bottom);
  const list = useRef<LegendListRef>(null);
  const shownKey = useRef(contentKey);
  useEffect(() => {
    if (shownKey.current !== contentKey) void list.current?.scrollToOffset({ offset: 0, animated: false });
    shownKey.current = contentKey;
  }, [contentKey]);
  // A new card size remounts the list. This restores its first visible card.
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
  // The list doesn't call `onEndReached` if it is shorter than the window, nor a second time if loading has added no
  // row. `loadMore` covers both cases.
  const endReachedAt = useRef(-1);
  const reachEnd = () => {
    endReachedAt.current = rows.length;
    onEndReached?.();
  };
  const isShort = top + rows.length * rowHeight < window.height;
  const loadMore = useEffectEvent((mustFill: boolean) => {
    if (mustFill || endReachedAt.current === rows.length) onEndReached?.();
  });
  // Loads more while the rows don't fill the window, for example after filtering.
  useEffect(() => {
    if (canLoadMore) loadMore(isShort);
  }, [canLoadMore, isShort]);
  const row = { width: columns * cardWidth + (columns - 1) * gap, height: rowHeight, columnGap: gap };
  const Cards = props.lowPriority ? LowPriority : Fragment;
  const renderRow = ({ item: cards }: { item: Item[] }) => (
    <View style={[styles.row, row]}>
      <Cards>
        <RowCards cards={cards} keyOf={keyOf} renderCard={renderCard} />
      </Cards>
    </View>
  );

  return (
    <LegendList
      key={`${columns} ${rowHeight}`}
      {...scrollProps}
      ref={list}
      data={rows}
      // Rows re-render only if they or this value change.
      extraData={renderRow}
      keyExtractor={(_, index) => String(index)}
      renderItem={renderRow}
      getFixedItemSize={() => rowHeight}
      estimatedListSize={window}
      drawDistance={rowHeight}
      onEndReached={reachEnd}
      onEndReachedThreshold={0.6}
      showsVerticalScrollIndicator={false}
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
