import { useWindowDimensions } from 'react-native';
import { useRootNavigation } from '#/ui/navigation/routes';
import { WinterSnow } from '#/ui/winter/WinterSnow';
import { HomeFeedView } from './HomeFeedView';
import HeroBanner from './hero/HeroBanner';
import { heroGeometry } from './hero/heroLayers';
import { openTitle } from './homePresses';
import type { HomeFeed } from './useHomeData';

export function HomePhone({ feed }: { feed: HomeFeed }) {
  const navigation = useRootNavigation();
  const { width, height } = useWindowDimensions();
  const { featuredItems, heroEnrich, heroEnrichPending } = feed;
  const hero =
    featuredItems.length > 0 ? (
      <HeroBanner
        items={featuredItems}
        enrich={heroEnrich}
        enrichPending={heroEnrichPending}
        snow={<WinterSnow fill />}
        onPress={(item) => openTitle(navigation, item)}
      />
    ) : null;
  return (
    <HomeFeedView
      feed={feed}
      hero={hero}
      heroHeight={heroGeometry(width, height).height}
      rowHeight={240}
      rowWidth={width}
      edge={16}
    />
  );
}
