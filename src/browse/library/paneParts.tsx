import { type ReactNode, useState } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import ContinueWatchingRow from '#/cards/continueWatching/ContinueWatchingRow';
import type { ContinueEntry } from '#/cards/continueWatching/continueCardData';
import { CardStrip } from '#/cards/rows/CardStrip';
import { RowHeading } from '#/cards/rows/RowHeading';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import type { LibraryRow } from '#/library/titles/libraryRows';
import { focusInsets } from '#/platform/views/viewStyles';
import type { CardSize } from '#/ui/layout/cardShape';
import { tabBarClearance } from '#/ui/layout/tabBarSize';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useTextHeight } from '#/ui/layout/useTextHeight';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { SnowListEdge } from '#/ui/winter/SnowListEdge';
import { useSnowScroll } from '#/ui/winter/WinterSnow';
import { ContinueMenu } from '../home/continue/ContinueMenu';
import { useOpenContinueEntry } from '../home/continue/useContinueFeed';
import { useDownloadedIds } from '../home/continue/useDownloadedIds';
import { Column } from '../screenParts';
import { LIBRARY_EDGE, LIBRARY_GAP, LIBRARY_TEXT_HEIGHT, useLibraryCardSize } from './LibraryCards';
import type { KinzoLibrary } from './useKinzoLibraryRows';
import { visibleCardCount } from './viewAll';

interface PaneScrollProps {
  /** From the screen's `useSnowScroll`, if its winter snow should scroll with this pane. */
  snow?: ReturnType<typeof useSnowScroll>;
  children: ReactNode;
}

/** The scroll view around each source's content. */
export function PaneScroll({ snow, children }: PaneScrollProps) {
  const own = useSnowScroll();
  const { scrollY, scrollProps } = snow ?? own;
  const clearance = tabBarClearance(useSafeAreaInsets().bottom);
  return (
    <View style={styles.whole}>
      <ScrollView
        {...scrollProps}
        showsVerticalScrollIndicator={false}
        style={[styles.scroller, focusInsets({ bottom: clearance })]}
        contentContainerStyle={[styles.grown, { paddingBottom: clearance }]}
      >
        <Column style={styles.grown}>{children}</Column>
      </ScrollView>
      <SnowListEdge scrollY={scrollY} />
    </View>
  );
}

interface PaneHeadingProps {
  logo?: ReactNode;
  title: string;
  subtitle?: string;
  error: string | null;
  children: ReactNode;
}

export function PaneHeading({ logo, title, subtitle, error, children }: PaneHeadingProps) {
  return (
    <View style={styles.heading}>
      <View style={styles.headingLine}>
        {logo}
        <View style={styles.whole}>
          <Text role="heading" aria-level={2} numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          {!!subtitle && (
            <Text numberOfLines={1} style={styles.subtitle}>
              {subtitle}
            </Text>
          )}
        </View>
        {children}
      </View>
      {!!error && (
        <Text role="alert" style={styles.error}>
          {error}
        </Text>
      )}
    </View>
  );
}

/** Titles in progress, with menus. Entries without an IMDb id have none, since they can't be opened or removed. */
export function InProgressRow({ entries, library }: { entries: readonly ContinueEntry[]; library: KinzoLibrary }) {
  const open = useOpenContinueEntry(false);
  const layout = useSettings(({ settings }) => settings.continueWatchingLayout);
  const downloadedIds = useDownloadedIds(entries);
  const [menuOf, setMenuOf] = useState<ContinueEntry | null>(null);
  return (
    <>
      {entries.length > 0 && (
        <View style={styles.section}>
          <ContinueWatchingRow
            title={t('In progress')}
            items={entries}
            layout={layout}
            edgePadding={16}
            releaseSignals={library.episodeSignals}
            downloadedIds={downloadedIds}
            onPress={open}
            onLongPress={(entry) => entry.imdbId && setMenuOf(entry)}
          />
        </View>
      )}
      <ContinueMenu entry={menuOf} onClose={() => setMenuOf(null)} />
    </>
  );
}

interface PaneRowProps<Item> {
  row: LibraryRow<Item>;
  /** "kinzo" or a tracker's id, for the "View all" link. Without it there is no link. */
  source?: string;
  keyOf: (item: Item) => string;
  renderCard: (item: Item, size: CardSize) => ReactNode;
  onEndReached?: () => void;
}

export function PaneRow<Item>({
  row: { id, title, items },
  source,
  keyOf,
  renderCard,
  onEndReached,
}: PaneRowProps<Item>) {
  const navigation = useRootNavigation();
  const size = useLibraryCardSize();
  const textHeight = useTextHeight(LIBRARY_TEXT_HEIGHT);
  const available = useResponsiveLayout().contentMaxWidth - 2 * LIBRARY_EDGE;
  const hasMore = items.length > visibleCardCount(available, size.width, LIBRARY_GAP);
  return (
    <View role="group" aria-label={title} style={styles.section}>
      <RowHeading
        title={title}
        edgePadding={LIBRARY_EDGE}
        showsAll
        onViewMorePress={
          source && hasMore ? () => navigation.navigate('LibraryRow', { source, rowId: id, title }) : undefined
        }
      />
      <CardStrip
        title={title}
        items={items}
        keyOf={keyOf}
        cardWidth={size.width}
        height={size.height + textHeight}
        pictureHeight={size.height}
        gap={LIBRARY_GAP}
        edgePadding={LIBRARY_EDGE}
        renderCard={(item) => renderCard(item, size)}
        onEndReached={onEndReached}
      />
    </View>
  );
}

export function LibraryRowsSkeleton({ label }: { label: string }) {
  const size = useLibraryCardSize();
  const { columns } = useResponsiveLayout();
  return (
    <Column>
      <View role="progressbar" aria-label={label} style={styles.skeleton}>
        <NimboSkeleton width={110} height={26} borderRadius={radius.md} />
        <NimboSkeleton width={120} height={20} borderRadius={radius.sm} style={styles.skeletonTitle} />
        <NimboSkeleton
          width={2 * size.width + LIBRARY_GAP}
          height={Math.round(size.width * 0.75)}
          borderRadius={radius.lg}
        />
        {[0, 1].map((row) => (
          <View key={row}>
            <NimboSkeleton width={140} height={20} borderRadius={radius.sm} style={styles.skeletonTitle} />
            <View style={styles.skeletonRow}>
              {[...Array(columns).keys()].map((index) => (
                <NimboSkeleton key={index} {...size} borderRadius={radius.lg} />
              ))}
            </View>
          </View>
        ))}
      </View>
    </Column>
  );
}

const styles = StyleSheet.create({
  whole: { flex: 1 },
  // Starts one unit below the top of `SnowListEdge`, which covers the list's upper edge. If both started at the same
  // fraction of a pixel, a thin line of the cards would show above `SnowListEdge`.
  scroller: { marginTop: 1 },
  grown: { flexGrow: 1 },
  heading: { paddingHorizontal: 16, paddingVertical: 12, gap: 6 },
  headingLine: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  title: { color: colors.text, fontSize: 21, fontWeight: '800' },
  subtitle: { color: colors.textSecondary, fontSize: 13 },
  error: { color: colors.error, fontSize: 13, lineHeight: 18 },
  section: { paddingBottom: 26 },
  skeleton: { paddingHorizontal: 16, paddingTop: 20 },
  skeletonTitle: { marginTop: 24, marginBottom: 12 },
  skeletonRow: { flexDirection: 'row', gap: 8 },
});
