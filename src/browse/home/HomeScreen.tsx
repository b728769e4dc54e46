import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useTopLevelBack } from '#/ui/navigation/useHardwareBack';
import { ContinueFeedProvider, useContinueFeed } from './continue/useContinueFeed';
import { HomePhone } from './HomePhone';
import { HomeFailure, HomeSkeleton, HomeWithoutAddons } from './HomeStates';
import { HomeTablet } from './HomeTablet';
import { hasRows } from './homeFeed';
import { useHomeData } from './useHomeData';

/** The first tab: what to watch now. */
export function HomeScreen() {
  useTopLevelBack('Home');
  const { isTablet } = useResponsiveLayout();
  const feed = useHomeData();
  const continueFeed = useContinueFeed();
  const hasNothingToShow =
    feed.featuredItems.length === 0 && continueFeed.entries.length === 0 && !hasRows(feed.listData);

  if (feed.isLoading) return <HomeSkeleton />;
  if (hasNothingToShow && feed.loadFailed) return <HomeFailure onRetry={feed.retryCatalogs} />;
  if (hasNothingToShow && feed.hasNoCatalogs) return <HomeWithoutAddons />;
  const Layout = isTablet ? HomeTablet : HomePhone;
  return (
    <ContinueFeedProvider value={continueFeed}>
      <Layout feed={feed} />
    </ContinueFeedProvider>
  );
}
