import { useDeferredValue, useEffect, useState } from 'react';
import { View } from 'react-native';
import { useStore } from 'zustand';
import { searchCatalogs } from '#/addons/catalogs/catalogRowService';
import { systemClock } from '#/core/clock';
import { t } from '#/i18n/messages';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useSnowScroll, WinterSnow } from '#/ui/winter/WinterSnow';
import { Column, Pane, TabHeading } from '../screenParts';
import { useProfileKey } from '../useAllowedTitles';
import { BrowseFilters } from './BrowseFilters';
import { BrowseBody, SearchBody } from './SearchBodies';
import { SearchDock } from './SearchDock';
import { createSearchStore, type SearchKind } from './searchStore';
import { useCatalogBrowse } from './useCatalogBrowse';

/** The second tab: the add-ons' catalogues, and a search through all of them. */
export function SearchScreen() {
  return <Discover key={useProfileKey()} />;
}

function Discover() {
  const styles = useThemedStyles(themedStyles);
  const { scrollY, scrollProps } = useSnowScroll();
  const browse = useCatalogBrowse('discover', { type: 'movie' });
  const [search] = useState(() => createSearchStore(searchCatalogs, systemClock));
  // Deferred, so that the first typed letter shows before the screen changes.
  const isSearching = useDeferredValue(useStore(search.store, ({ text }) => text.trim() !== ''));
  const kind = useStore(search.store, (state) => state.kind);
  const [isFieldOpen, setFieldOpen] = useState(false);
  // Measured separately, so that the catalogue doesn't move when the `kinds` filter appears or disappears.
  const [headingHeight, setHeadingHeight] = useState(126);
  const [kindsHeight, setKindsHeight] = useState(56);

  const { isLow } = useResponsiveLayout();
  const kinds = (
    <View
      style={styles.kinds}
      onLayout={({ nativeEvent }) => nativeEvent.layout.height > 0 && setKindsHeight(nativeEvent.layout.height)}
    >
      <SegmentedPills
        dense
        options={[
          { value: 'all', label: t('All') },
          { value: 'movie', label: t('Movies') },
          { value: 'series', label: t('Series') },
        ]}
        value={kind}
        commitOnPress={() => true}
        onChange={(value) => search.setKind(value as SearchKind)}
      />
    </View>
  );

  useEffect(() => search.end, [search]);
  useBackStep({
    has: () => search.store.getState().text !== '',
    run() {
      search.clear();
      setFieldOpen(false);
    },
  });

  return (
    <View style={styles.screen}>
      <WinterSnow fill scrollY={scrollY} />
      <View style={styles.overlay}>
        <Column>
          <View
            style={styles.heading}
            onLayout={({ nativeEvent }) => nativeEvent.layout.height > 0 && setHeadingHeight(nativeEvent.layout.height)}
          >
            <TabHeading title={t('Discover')} />
            <SearchDock search={search} isOpen={isFieldOpen} onOpenChange={setFieldOpen}>
              {browse.hasRows && <BrowseFilters browse={browse} screen="discover" />}
            </SearchDock>
          </View>
          {isSearching && !isLow && kinds}
        </Column>
      </View>
      <Pane active={!isSearching}>
        <BrowseBody browse={browse} top={headingHeight} scrollProps={scrollProps} />
      </Pane>
      {isSearching && (
        <Pane active>
          <SearchBody
            search={search}
            top={isLow ? headingHeight : headingHeight + kindsHeight}
            lead={isLow && kinds}
            scrollProps={scrollProps}
          />
        </Pane>
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, overflow: 'hidden' },
  overlay: {
    zIndex: 1,
    backgroundImage: `linear-gradient(to bottom, ${colors.darkBackground} calc(100% - 12px), transparent)`,
  },
  heading: { paddingBottom: 12 },
  kinds: { paddingHorizontal: 16, paddingBottom: 12 },
}));
