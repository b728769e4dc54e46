import { type ReactNode, useDeferredValue, useEffect, useRef } from 'react';
import { ScrollView, StyleSheet, Text } from 'react-native';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { useAddons } from '#/addons/AddonProvider';
import { buildSearchCatalogRows } from '#/addons/catalogs/catalogRowService';
import { orRestartHint } from '#/core/requests/restartHint';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { message, t } from '#/i18n/messages';
import { ServerSearchSections } from '#/mediaservers/screens/browsing/ServerSearchSections';
import { useMediaServerSearch } from '#/mediaservers/screens/browsing/useMediaServerSearch';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { Calendar, Layers, Search as SearchIcon, Tag, WifiOff } from '#/ui/icons/icons';
import { type PosterShape, rowCardShape } from '#/ui/layout/cardShape';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useDelayedFlag } from '#/ui/motion/delayedFlag';
import { LiveRegion } from '#/ui/text/LiveRegion';
import { colors } from '#/ui/theme/colors';
import { AddonsBoundary, AddonsButton } from '../AddonsBoundary';
import type { ScrollProps } from '../CardGrid';
import { Column } from '../screenParts';
import { CatalogGrid, EmptyCatalog } from './CatalogTitles';
import { isSearchable, isSearchBusy, type Search, type SearchState } from './searchStore';
import { GridSpinner, TitleGrid, TitleGridSkeleton } from './TitleGrid';
import type { CatalogBrowse } from './useCatalogBrowse';

interface BodyProps {
  /** Height of the heading that floats above. */
  top: number;
  scrollProps: ScrollProps;
}

/** Content below the floating heading. Scrolls only if the window has very little height. */
function Below({ top, children }: { top: number; children: ReactNode }) {
  const { isLow } = useResponsiveLayout();
  return (
    <ScrollView
      scrollEnabled={isLow}
      tabIndex={isLow ? 0 : undefined}
      contentContainerStyle={[styles.below, { paddingTop: top }]}
    >
      {children}
    </ScrollView>
  );
}

/** A placeholder that only appears if loading takes a while. */
function Waiting({ shape }: { shape: PosterShape }) {
  return useDelayedFlag(true) ? <TitleGridSkeleton shape={shape} rows={2} /> : null;
}

function BrowseNotice({ browse }: { browse: CatalogBrowse }) {
  const { hasRows, needsChoice, hasYears } = browse;
  if (!hasRows)
    return (
      <AddonsBoundary placeholder={<Waiting shape="poster" />}>
        <ScreenNotice
          plain
          icon={Layers}
          title={t('Nothing to browse')}
          text={t('No titles are available to browse right now.')}
        >
          <AddonsButton />
        </ScreenNotice>
      </AddonsBoundary>
    );
  if (!needsChoice) return <EmptyCatalog browse={browse} />;
  if (hasYears)
    return (
      <ScreenNotice
        plain
        icon={Calendar}
        title={t('Pick a year')}
        text={t('This category needs a year before it can show titles.')}
      />
    );
  return (
    <ScreenNotice
      plain
      icon={Tag}
      title={t('Pick a genre')}
      text={t('This category needs a genre before it can show titles.')}
    />
  );
}

/** The chosen catalogue, shown while the search field is empty. */
export function BrowseBody({ browse, ...body }: BodyProps & { browse: CatalogBrowse }) {
  const { items, shape, loading } = browse;
  if (items.length > 0) return <CatalogGrid key={browse.requestKey} {...body} withRatings browse={browse} />;
  return <Below top={body.top}>{loading ? <Waiting shape={shape} /> : <BrowseNotice browse={browse} />}</Below>;
}

const NO_RESPONSE = {
  some: message('Some of your addons did not answer.'),
  all: message('None of your addons answered.'),
};

function SearchNotice({ search, canSearch }: { search: Search; canSearch: boolean }) {
  const text = useStore(search.store, (state) => state.text);
  const silent = useStore(search.store, (state) => state.silent);
  if (!canSearch)
    return (
      <AddonsBoundary placeholder={<Waiting shape="poster" />}>
        <ScreenNotice
          plain
          icon={SearchIcon}
          title={t('Search unavailable')}
          text={t('Search is not available right now.')}
        >
          <AddonsButton />
        </ScreenNotice>
      </AddonsBoundary>
    );
  if (!isSearchable(text)) return null;
  if (silent)
    return (
      <ScreenNotice
        plain
        icon={WifiOff}
        title={silent === 'all' ? t('Search didn’t get through') : t('No results')}
        text={orRestartHint(t(NO_RESPONSE[silent]))}
      >
        <NimboButton label={t('Try again')} onPress={search.submit} />
      </ScreenNotice>
    );
  return (
    <ScreenNotice
      plain
      icon={SearchIcon}
      title={t('No results')}
      text={t('Nothing matched “{query}”.', { query: text.trim() })}
    />
  );
}

/** Announced to screen readers when the search has finished. */
function outcomeOf(count: number, silent: SearchState['silent']): string {
  if (count > 0) return t('{count, plural, one {# result} other {# results}}', { count });
  return silent === 'all' ? t('Search didn’t get through') : t('No results');
}

interface SearchBodyProps extends BodyProps {
  search: Search;
  /** Shown above the results, and scrolls with them. */
  lead: ReactNode;
}

export function SearchBody({ search, lead, ...body }: SearchBodyProps) {
  const newest = useStore(
    search.store,
    useShallow((state) => ({
      results: state.results,
      resultsKey: state.resultsKey,
      query: state.query,
      silent: state.silent,
      isBusy: isSearchBusy(state),
    })),
  );
  // Deferred, so that typing takes precedence over rendering results.
  const { results, resultsKey, query, silent, isBusy } = useDeferredValue(newest);
  useWhenOnline(() => {
    if (search.store.getState().silent) search.submit();
  });
  const canSearch = useAddons(({ addons }) => buildSearchCatalogRows(addons).length > 0);
  const couldSearch = useRef(canSearch);
  useEffect(() => {
    // Searches for text that was typed before any add-on was available.
    if (canSearch && !couldSearch.current) search.submit();
    couldSearch.current = canSearch;
  }, [canSearch, search]);
  const shape = rowCardShape(results);
  const servers = useMediaServerSearch(query);
  const hasServerHits = servers.sections.length > 0;
  const isWaiting = isBusy || servers.isBusy || newest.isBusy;
  const count = servers.sections.reduce((sum, { items }) => sum + items.length, results.length);
  const outcome = <LiveRegion text={isWaiting || !isSearchable(query) ? '' : outcomeOf(count, silent)} />;
  if (results.length === 0 && !hasServerHits) {
    return (
      <>
        {outcome}
        <Below top={body.top}>
          {lead}
          {isWaiting ? <Waiting shape={shape} /> : <SearchNotice search={search} canSearch={canSearch} />}
        </Below>
      </>
    );
  }
  const spinner = isBusy ? <GridSpinner /> : null;
  const found = hasServerHits ? (
    <Column>
      <ServerSearchSections sections={servers.sections} />
      {spinner ??
        (results.length === 0 && (
          <Text style={styles.noOthers}>{silent ? t(NO_RESPONSE[silent]) : t('No other results')}</Text>
        ))}
    </Column>
  ) : (
    spinner
  );
  return (
    <>
      {outcome}
      <TitleGrid
        lowPriority
        contentKey={resultsKey}
        {...body}
        withRatings
        items={results}
        shape={shape}
        header={
          <>
            {lead}
            {found}
          </>
        }
      />
    </>
  );
}

const styles = StyleSheet.create({
  below: { flexGrow: 1 },
  noOthers: { padding: 16, color: colors.textSecondary, fontSize: 14, textAlign: 'center' },
});
