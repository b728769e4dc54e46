import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { CatalogItem } from '#/addons/addonTypes';
import { filmIdOf } from '#/addons/protocol/addonProtocolHelpers';
import { catalogService } from '#/addons/titles/catalogService';
import { getBackgroundUrl, getLogoUrl } from '#/cards/artwork/imageAddresses';
import { useLoaded } from '#/core/useLoaded';
import { omitNullish } from '#/core/values/records';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { isFullImdbId } from '#/library/titles/fullImdbId';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useRootNavigation } from '#/ui/navigation/routes';
import { WinterSnow } from '#/ui/winter/WinterSnow';
import { CompactHero, compactHeroHeight } from './CompactHero';
import { useSharedContinueFeed } from './continue/useContinueFeed';
import { HomeFeedView } from './HomeFeedView';
import { openTitle } from './homePresses';
import { homeRowWidth } from './homeRowWidth';
import type { HomeFeed } from './useHomeData';

export function HomeTablet({ feed }: { feed: HomeFeed }) {
  const navigation = useRootNavigation();
  const insets = useSafeAreaInsets();
  const layout = useResponsiveLayout();
  const { width, height, contentMaxWidth } = layout;
  const isLandscape = width > height;
  const heroHeight = compactHeroHeight(width, height);
  const { entries, open } = useSharedContinueFeed();
  const library = useLibraryStore();
  const [item] = feed.featuredItems;
  // Catalogues with ids of their own list a film's IMDb id only in its details.
  const needsDetails = item !== undefined && !isFullImdbId(item.id);
  const details = useLoaded(needsDetails && item.id, (id) =>
    catalogService.getMetadataOrThrow(item?.type ?? 'movie', id),
  );

  function play(title: CatalogItem): void {
    const { type = 'movie', name, imdb_id } = title;
    const id = details ? filmIdOf(title.id, details) : title.id;
    const trackingImdbId = [id, details?.imdb_id, imdb_id].find(isFullImdbId);
    const ownId = trackingImdbId ?? id;
    // Resumes a title in progress. If Continue Watching doesn't list it, the library may have its position.
    const begun = entries.find(({ imdbId }) => imdbId === ownId);
    if (begun) {
      open(begun);
      return;
    }
    if (needsDetails && details === undefined) {
      // The title's page waits for the details, and can load them again.
      openTitle(navigation, title);
      return;
    }
    const resumeTime = resumeSecondsFor(library.getState().getProgress(ownId)) || null;
    const art = { poster: title.poster, backdrop: getBackgroundUrl(title), logo: getLogoUrl(title) };
    const shown = omitNullish({ title: name || null, ...art, trackingImdbId, resumeTime });
    navigation.navigate('Streams', { id, type, ...shown });
  }

  const hero = item ? (
    <CompactHero
      item={item}
      height={heroHeight}
      contentMaxWidth={contentMaxWidth}
      isLandscape={isLandscape}
      topInset={insets.top}
      enrich={feed.heroEnrich[item.imdb_id ?? item.id]}
      enrichPending={feed.heroEnrichPending}
      snow={<WinterSnow fill />}
      onInfo={(title) => openTitle(navigation, title)}
      onPlay={play}
    />
  ) : null;
  return (
    <HomeFeedView
      feed={feed}
      hero={hero}
      heroHeight={heroHeight}
      rowHeight={260}
      rowWidth={homeRowWidth(layout)}
      edge={20}
    />
  );
}
