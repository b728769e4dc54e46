import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { buildDiscoverCatalogGroups, catalogTypeLabel } from '#/addons/catalogs/catalogChoices';
import { t } from '#/i18n/messages';
import { type DropdownOption, KinzoDropdown } from '#/ui/dialogs/KinzoDropdown';
import type { BrowseScreen } from './browseChoice';
import type { CatalogBrowse } from './useCatalogBrowse';

interface Filter {
  name: string;
  options: DropdownOption[];
  selectedId: string;
  onSelect: (id: string) => void;
  minWidth: number;
}

const named = (names: readonly string[]) => names.map((name) => ({ id: name, label: name }));

function filtersOf(browse: CatalogBrowse, screen: BrowseScreen): Filter[] {
  const isTab = screen === 'discover';
  const allGenres = t('All genres');
  const allYears = t('All years');
  const types = browse.types.map((id) => ({
    id,
    label: isTab && id === 'series' ? t('Series') : catalogTypeLabel(id),
  }));
  const catalogs = buildDiscoverCatalogGroups(browse.rowsOfType).flatMap(({ addonName, options }) =>
    options.map(({ key, label }) => ({ id: key, label, group: addonName })),
  );
  const filters: Filter[] = [];
  if (isTab || types.length > 1) {
    filters.push({ name: 'type', options: types, selectedId: browse.type, onSelect: browse.chooseType, minWidth: 130 });
  }
  if (catalogs.length > (isTab ? 0 : 1)) {
    const selectedId = browse.row?.key ?? '';
    filters.push({ name: 'catalog', options: catalogs, selectedId, onSelect: browse.chooseRow, minWidth: 180 });
  }
  if (browse.isGenreSelectable) {
    const options = named(browse.row?.genreOptions ?? []);
    // Until a genre is chosen, the dropdown shows its first option as selected, so that must be a prompt, not a genre.
    if (browse.needsChoice) options.unshift({ id: '', label: browse.hasYears ? t('Pick a year') : t('Pick a genre') });
    if (!browse.isGenreRequired) options.unshift({ id: '', label: browse.hasYears ? allYears : allGenres });
    filters.push({ name: 'genre', options, selectedId: browse.genre, onSelect: browse.chooseGenre, minWidth: 150 });
  } else if (browse.localGenres.length > 0) {
    const options = [{ id: '', label: allGenres }, ...named(browse.localGenres)];
    const { localGenre: selectedId, chooseLocalGenre: onSelect } = browse;
    filters.push({ name: 'genre', options, selectedId, onSelect, minWidth: 150 });
  }
  return filters;
}

interface BrowseFiltersProps {
  browse: CatalogBrowse;
  screen: BrowseScreen;
  style?: StyleProp<ViewStyle>;
}

/** Dropdowns for type, catalogue and genre, if there is a choice. They scroll in narrow windows. */
export function BrowseFilters({ browse, screen, style }: BrowseFiltersProps) {
  const filters = filtersOf(browse, screen);
  if (filters.length === 0) return null;
  return (
    <View style={style}>
      <ScrollView
        horizontal
        showsHorizontalScrollIndicator={false}
        style={styles.scroller}
        contentContainerStyle={styles.bar}
      >
        {filters.map(({ name, ...filter }) => (
          <KinzoDropdown key={name} {...filter} compact style={styles.filter} />
        ))}
      </ScrollView>
    </View>
  );
}

const FOCUS_ROOM = 4;

const styles = StyleSheet.create({
  // Room for focus outlines, which would be cut off at the edge.
  scroller: { maxWidth: 760 + 2 * FOCUS_ROOM, margin: -FOCUS_ROOM },
  bar: { flexGrow: 1, gap: 6, padding: FOCUS_ROOM },
  filter: { flexGrow: 1, maxWidth: 250, minHeight: 46 },
});
