import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { CatalogItem } from '#/addons/addonTypes';
import { getBackgroundUrl, getLogoUrl, getPosterUrl } from '#/cards/artwork/imageAddresses';
import { omitNullish } from '#/core/values/records';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { type RootNavigation, useRootNavigation } from '#/ui/navigation/routes';
import { WinterSnow } from '#/ui/winter/WinterSnow';
import { CompactHero, compactHeroHeight } from './CompactHero';
import { useSharedContinueFeed } from './continue/useContinueFeed';
import { HomeFeedView } from './HomeFeedView';
import { openTitle } from './homePresses';
import { homeRowWidth } from './homeRowWidth';
import type { HomeFeed } from './useHomeData';

function play(navigation: RootNavigation, item: CatalogItem, resumeTime: number | undefined): void {
  const { id, type = 'movie', name } = item;
  const art = { poster: getPosterUrl(item), backdrop: getBackgroundUrl(item), logo: getLogoUrl(item) };
  const shown = omitNullish({ title: name || null, ...art, resumeTime: resumeTime || null });
  navigation.navigate('Streams', { id, type, ...shown });
}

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
  const ownId = item?.imdb_id ?? item?.id ?? '';
  // The play button resumes a title in progress. If Continue Watching doesn't list it, `findPosition` reads the playback
  // position from the library.
  const begun = entries.find(({ imdbId }) => imdbId === ownId);
  const findPosition = () => resumeSecondsFor(library.getState().getProgress(ownId));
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
      onPlay={(title) => (begun ? void open(begun) : play(navigation, title, findPosition()))}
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
