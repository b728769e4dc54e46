import { StyleSheet, View } from 'react-native';
import { t } from '#/i18n/messages';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { Layers } from '#/ui/icons/icons';
import { useRouteParams } from '#/ui/navigation/routes';
import { BackHeading, Column } from '../screenParts';
import { BrowseFilters } from './BrowseFilters';
import { CatalogGrid, EmptyCatalog } from './CatalogTitles';
import { TitleGridSkeleton } from './TitleGrid';
import { type CatalogBrowse, useCatalogBrowse } from './useCatalogBrowse';

/** A whole catalogue, opened from a row on Home. */
export function BrowseCatalogScreen() {
  const { title, rowKey = '', genre = '' } = useRouteParams<'BrowseCatalog'>();
  const browse = useCatalogBrowse('catalog', { rowKey, genre });
  return (
    <View style={styles.screen}>
      <Column>
        <BackHeading title={browse.row && !browse.isChosenRowGone ? browse.row.title : title} />
        <BrowseFilters browse={browse} screen="catalog" style={styles.filters} />
      </Column>
      <Titles browse={browse} />
    </View>
  );
}

function Titles({ browse }: { browse: CatalogBrowse }) {
  const { row, items, shape, loading } = browse;
  if (loading === 'first') return <TitleGridSkeleton shape={shape} rows={3} />;
  if (!row || browse.isChosenRowGone)
    return (
      <ScreenNotice
        plain
        icon={Layers}
        title={t('This category isn’t available')}
        text={t('This category is no longer available.')}
      />
    );
  return items.length > 0 ? <CatalogGrid key={browse.requestKey} browse={browse} /> : <EmptyCatalog browse={browse} />;
}

const styles = StyleSheet.create({
  screen: { flex: 1, overflow: 'hidden' },
  filters: { marginHorizontal: 16, marginBottom: 12 },
});
