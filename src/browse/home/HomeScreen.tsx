import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useNetworkStatus } from '#/core/useNetworkStatus';
import { useDownloadsStore } from '#/downloads/DownloadProvider';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useDelayedFlag } from '#/ui/motion/delayedFlag';
import { useRootNavigation } from '#/ui/navigation/routes';
import { ContinueFeedProvider, useContinueFeed } from './continue/useContinueFeed';
import { HomePhone } from './HomePhone';
import { HomeFailure, HomeSkeleton, HomeWithoutAddons } from './HomeStates';
import { HomeTablet } from './HomeTablet';
import { hasRows } from './homeFeed';
import { OfflineIndicator } from './OfflineIndicator';
import { useConnectionBanner } from './useConnectionBanner';
import { useHomeData } from './useHomeData';

/** After this time, Home shows what has loaded, without waiting for slow add-ons. */
const TIMEOUT_MS = 3000;

/** The first tab: what to watch now. */
export function HomeScreen() {
  return (
    <>
      <HomeContent />
      <ConnectionPill />
    </>
  );
}

/** Shows that the device is offline, or online again. While offline, a press opens the downloads, if any. */
function ConnectionPill() {
  const navigation = useRootNavigation();
  const { top } = useSafeAreaInsets();
  const downloads = useDownloadsStore();
  const banner = useConnectionBanner(useNetworkStatus().isConnected);
  const openDownloads = () => {
    const hasSaved = downloads.getState().downloads.some(({ status }) => status === 'completed');
    if (banner === 'offline' && hasSaved) navigation.navigate('Downloads');
  };
  return banner && <OfflineIndicator top={top} mode={banner} onPress={openDownloads} />;
}

function HomeContent() {
  const { isTablet } = useResponsiveLayout();
  const continueFeed = useContinueFeed();
  const feed = useHomeData(continueFeed);
  // The user may have hidden Continue Watching.
  const hasContinue = continueFeed.entries.length > 0 && feed.listData.includes('continue');
  const hasNothingToShow = feed.featuredItems.length === 0 && !hasContinue && !hasRows(feed.listData);

  const isLate = useDelayedFlag(feed.isLoading, TIMEOUT_MS);
  if (feed.isLoading && (hasNothingToShow || !isLate)) return <HomeSkeleton />;
  if (hasNothingToShow && feed.loadFailed) return <HomeFailure onRetry={feed.retryCatalogs} />;
  if (hasNothingToShow && feed.needsCatalogs) return <HomeWithoutAddons />;
  const Layout = isTablet ? HomeTablet : HomePhone;
  return (
    <ContinueFeedProvider value={continueFeed}>
      <Layout feed={feed} />
    </ContinueFeedProvider>
  );
}
