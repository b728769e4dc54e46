import { type ReactNode, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import RowAccent from '#/cards/rows/RowAccent';
import { parseTime } from '#/core/values/times';
import { type Message, t } from '#/i18n/messages';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useLibrary } from '#/library/LibraryProvider';
import { dateAddedOf, lastWatchedById, lastWatchedOf } from '#/library/titles/libraryRows';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import { trackerItemKey } from '#/library/trackers/trackerItems';
import { TRACKER_LIST, type TrackerDescriptor } from '#/library/trackers/trackerRegistry';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { KinzoDropdown } from '#/ui/dialogs/KinzoDropdown';
import { ArrowDownUp, Film, Layers } from '#/ui/icons/icons';
import type { CardSize } from '#/ui/layout/cardShape';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useTextHeight } from '#/ui/layout/useTextHeight';
import { useRouteParams } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { FestiveScope } from '#/ui/winter/FestiveScope';
import { CardGrid } from '../CardGrid';
import { BackHeading, Column } from '../screenParts';
import { KinzoItemCard, LIBRARY_GAP, LIBRARY_TEXT_HEIGHT, TrackerItemCard, useLibraryCardSize } from './LibraryCards';
import { LibraryItemMenu } from './LibraryItemMenu';
import { isCacheCurrent, libraryRowsCache } from './libraryRowsCache';
import { type KinzoLibrary, useKinzoLibraryRows } from './useKinzoLibraryRows';
import { useTrackerRows } from './useTrackerRows';
import { arrangeViewAll, VIEW_ALL_SORTS, VIEW_ALL_TYPES, type ViewAllEntry, type ViewAllSort } from './viewAll';

/** All titles of one row of the Library tab, opened with "View all". */
export function LibraryRowScreen() {
  const { source, rowId } = useRouteParams<'LibraryRow'>();
  const library = useStore(libraryRowsCache, ({ latest }) => latest?.library);
  // The tab beneath is hidden and doesn't update. Once the library has changed, the rows are computed here.
  const isCurrent = useLibrary(isCacheCurrent);
  const [follows, setFollows] = useState(!isCurrent);
  if (!isCurrent && !follows) setFollows(true);
  const tracker = TRACKER_LIST.find(({ id }) => id === source);
  return (
    <FestiveScope>
      {follows && <LibraryFollower />}
      {library && tracker && <TrackerRow tracker={tracker} rowId={rowId} library={library} />}
      {library && !tracker && <KinzoRow rowId={rowId} library={library} />}
    </FestiveScope>
  );
}

function LibraryFollower() {
  useKinzoLibraryRows();
  return null;
}

interface RowProps {
  rowId: string;
  library: KinzoLibrary;
}

function KinzoRow({ rowId, library: { rows, factsFor, episodeSignals, isComplete } }: RowProps) {
  const [menuOf, setMenuOf] = useState<LibraryItem | null>(null);
  const entries = (rows.find(({ id }) => id === rowId)?.items ?? []).map((item) => ({
    item,
    key: item.imdbId,
    type: item.type,
    title: item.title ?? '',
    addedAt: rowId === 'favorites' ? (parseTime(item.favoritedAt ?? item.addedAt) ?? 0) : dateAddedOf(item),
    lastWatchedAt: lastWatchedOf(item, factsFor(item)),
  }));
  return (
    <>
      <RowGrid
        entries={entries}
        isComplete={isComplete}
        renderCard={(item, size) => <KinzoItemCard item={item} {...size} signals={episodeSignals} onMenu={setMenuOf} />}
      />
      <LibraryItemMenu item={menuOf} onClose={() => setMenuOf(null)} />
    </>
  );
}

function TrackerRow({
  tracker,
  rowId,
  library: { orderSources, episodeSignals },
}: RowProps & { tracker: TrackerDescriptor }) {
  const { rows, isChecking } = useTrackerRows(tracker.id, orderSources);
  const watchedHere = lastWatchedById(useHistoryOfAllTitles());
  const entries = (rows.find(({ id }) => id === rowId)?.items ?? []).map((item) => ({
    item,
    key: trackerItemKey(item),
    type: item.type,
    title: item.title ?? '',
    addedAt: parseTime(item.addedAt) ?? 0,
    lastWatchedAt: Math.max(parseTime(item.lastWatchedAt) ?? 0, watchedHere.get(item.imdbId ?? '') ?? 0),
  }));
  return (
    <RowGrid
      entries={entries}
      isComplete={!isChecking}
      renderCard={(item, size) => (
        <TrackerItemCard item={item} {...size} trackerName={tracker.name} signals={episodeSignals} />
      )}
    />
  );
}

const optionsOf = (messages: Record<string, Message>) =>
  Object.entries(messages).map(([id, message]) => ({ id, label: t(message) }));

interface RowGridProps<Item> {
  entries: readonly ViewAllEntry<Item>[];
  isComplete: boolean;
  renderCard: (item: Item, size: CardSize) => ReactNode;
}

function RowGrid<Item>({ entries, isComplete, renderCard }: RowGridProps<Item>) {
  const { title } = useRouteParams<'LibraryRow'>();
  const { columns } = useResponsiveLayout();
  const size = useLibraryCardSize();
  const textHeight = useTextHeight(LIBRARY_TEXT_HEIGHT);
  const [sort, setSort] = useState<ViewAllSort>('default');
  const [type, setType] = useState('all');
  const arranged = arrangeViewAll(entries, sort, type);
  return (
    <View style={styles.screen}>
      <Column>
        <BackHeading title={title} accent={<RowAccent />}>
          <Text role="status" style={styles.count}>
            {arranged.length}
          </Text>
        </BackHeading>
        <View style={styles.filters}>
          <KinzoDropdown
            icon={ArrowDownUp}
            minWidth={150}
            options={optionsOf(VIEW_ALL_SORTS)}
            selectedId={sort}
            onSelect={(id) => setSort(id as ViewAllSort)}
          />
          <KinzoDropdown
            icon={Layers}
            minWidth={120}
            options={optionsOf(VIEW_ALL_TYPES)}
            selectedId={type}
            onSelect={setType}
          />
        </View>
      </Column>
      {arranged.length === 0 && isComplete ? (
        <ScreenNotice
          plain
          icon={Film}
          title={t('Nothing here')}
          text={entries.length === 0 ? t('This row is empty now.') : t('No titles of this type in this row.')}
        />
      ) : (
        <CardGrid
          contentKey={`${sort} ${type}`}
          items={arranged}
          keyOf={({ key }) => key}
          columns={columns}
          cardWidth={size.width}
          gap={LIBRARY_GAP}
          rowHeight={size.height + textHeight + scaleForTablet(14)}
          renderCard={({ item }) => renderCard(item, size)}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, overflow: 'hidden' },
  count: { marginStart: 12, color: colors.textSecondary, fontSize: 15, fontWeight: '700' },
  filters: { flexDirection: 'row', gap: 8, paddingHorizontal: 16, paddingBottom: 12 },
});
