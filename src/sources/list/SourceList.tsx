import { LegendList, type LegendListRef } from '@legendapp/list/react-native';
import { type ReactElement, useRef, useState } from 'react';
import { type NativeScrollEvent, type NativeSyntheticEvent, StyleSheet, Text, View } from 'react-native';
import type { AddonStream } from '#/addons/addonTypes';
import { countryHiddenLine } from '#/addons/protocol/addonProtocolHelpers';
import { showSkeletonRows } from '#/addons/streams/addonLoadStates';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { fadingEdges } from '#/platform/views/fadingEdges';
import { OWN_LAYER } from '#/platform/views/viewStyles';
import { useIgnoreEarlyPresses } from '#/ui/layout/useIgnoreEarlyPresses';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { hasJustArrived, rowKey } from '../search/rowHistory';
import type { SourceScan } from '../search/sourceScan';
import type { ListVariant } from './AddonLoadChip';
import { NoStreamSourceState } from './EmptyStates';
import { SourceRow, type SourceRowProps } from './SourceRow';

const EDGE_FADE = 20;
/** Up to this offset, the list counts as scrolled to the top. */
const TOP_SLACK = 2;

const SKELETONS = { screen: { rows: [1, 2, 3, 4], height: 92 }, panel: { rows: [1, 2, 3], height: 72 } };

interface SourceListProps {
  scan: SourceScan;
  variant: ListVariant;
  /** The rows that match the add-on filter, as returned by `shownRowsOf`. */
  rows: readonly AddonStream[];
  /** Further props of each row. A new function re-renders all rows. */
  rowProps: (stream: AddonStream, index: number) => Omit<SourceRowProps, 'stream' | 'index'>;
  header?: ReactElement;
  /** Shown after a search without results. */
  emptyBlock?: ReactElement | null;
  /** Explains why there are no rows. Replaces `emptyBlock` and the notice for profiles without add-ons. */
  reason?: ReactElement | null;
  /** Set while rows may still arrive from elsewhere than the scan, so that the list isn't shown as empty yet. */
  awaitsOthers?: boolean;
  bottomInset?: number;
  onScrolled?: (offset: number) => void;
}

/**
 * The rows of a scan, or a placeholder. At the top of the list, new rows push the others down, and presses right after
 * that are ignored. Once scrolled, the visible rows stay in place.
 */
export function SourceList({
  scan,
  variant,
  rows,
  rowProps,
  header,
  emptyBlock,
  reason,
  awaitsOthers = false,
  bottomInset = 0,
  onScrolled,
}: SourceListProps) {
  const badgeRuleset = useSettings(({ settings }) => settings.badgeRuleset);
  const hiddenLine = countryHiddenLine(useStoreWhileVisible(scan.store, (state) => state.countryHiddenCount));
  const [isScrolled, setScrolled] = useState(false);
  const [isAtEnd, setAtEnd] = useState(false);
  const list = useRef<LegendListRef>(null);
  useIgnoreEarlyPresses(list, rows, rowKey, isScrolled);

  const onScroll = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    const { contentOffset, contentSize, layoutMeasurement } = nativeEvent;
    onScrolled?.(contentOffset.y);
    setScrolled(contentOffset.y > TOP_SLACK);
    setAtEnd(contentOffset.y + layoutMeasurement.height >= contentSize.height - 1);
  };
  const renderItem = ({ item, index }: { item: AddonStream; index: number }) => (
    <SourceRow
      stream={item}
      index={index}
      badgeRuleset={badgeRuleset}
      fadeIn={hasJustArrived(item)}
      containerStyle={styles.row}
      {...rowProps(item, index)}
    />
  );

  return (
    <LegendList
      ref={list}
      data={rows}
      extraData={renderItem}
      keyExtractor={rowKey}
      renderItem={renderItem}
      recycleItems
      estimatedItemSize={116}
      drawDistance={300}
      maintainVisibleContentPosition={isScrolled}
      showsVerticalScrollIndicator={false}
      scrollEventThrottle={16}
      onScroll={onScroll}
      style={[styles.list, fadingEdges(isScrolled ? EDGE_FADE : 0, isAtEnd ? 0 : EDGE_FADE)]}
      contentContainerStyle={{ paddingLeft: 16, paddingRight: 16, paddingBottom: bottomInset + 24 }}
      ListHeaderComponent={header}
      ListEmptyComponent={
        awaitsOthers ? (
          <SkeletonRows variant={variant} />
        ) : (
          <WithoutRows scan={scan} variant={variant} emptyBlock={emptyBlock} reason={reason} />
        )
      }
      ListFooterComponent={hiddenLine ? <Text style={styles.footer}>{hiddenLine}</Text> : null}
    />
  );
}

function WithoutRows({
  scan,
  variant,
  emptyBlock,
  reason,
}: Pick<SourceListProps, 'scan' | 'variant' | 'emptyBlock' | 'reason'>) {
  const { scanning, streamAddons, loadStates } = useStoreWhileVisible(scan.store, (state) => state);
  if (reason && !scanning) return reason;
  if (streamAddons.length === 0) return <NoStreamSourceState compact={variant === 'panel'} />;
  if (!scanning) return emptyBlock;
  return showSkeletonRows(loadStates, 0) ? <SkeletonRows variant={variant} /> : null;
}

function SkeletonRows({ variant }: Pick<SourceListProps, 'variant'>) {
  const { rows, height } = SKELETONS[variant];
  return (
    <View>
      {rows.map((row) => (
        <NimboSkeleton key={row} height={height} borderRadius={radius.lg} style={styles.skeleton} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { flex: 1, ...OWN_LAYER },
  row: { paddingBottom: 10 },
  skeleton: { marginBottom: 10 },
  footer: { paddingVertical: 8, color: colors.textSecondary, fontSize: 12, textAlign: 'center' },
});
