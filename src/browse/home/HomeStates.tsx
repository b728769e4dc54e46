import { StyleSheet, View } from 'react-native';
import { useAddons } from '#/addons/AddonProvider';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { MEDIA_ROW_EDGE, MEDIA_ROW_GAP, mediaCardSize } from '#/cards/rows/mediaCardSize';
import { useCardLayout } from '#/cards/useCardLayout';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { Film, Layers, WifiOff } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { LoadingHeroBase } from '#/ui/motion/LoadingHeroBase';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { NimboIn } from '#/ui/motion/NimboIn';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { AddonsButton } from '../AddonsBoundary';
import { compactHeroHeight } from './CompactHero';
import { heroGeometry } from './hero/heroLayers';
import { homeRowWidth } from './homeRowWidth';
import type { HomeFeed } from './useHomeData';

interface HomeFailureProps {
  onRetry: () => void;
  busy?: boolean;
  plain?: boolean;
}

/** No add-on could be reached. */
export function HomeFailure({ onRetry, busy = false, plain = false }: HomeFailureProps) {
  return (
    <ScreenNotice
      plain={plain}
      icon={WifiOff}
      title={t("Couldn't reach your addons")}
      text={t(
        'Your rows are still there. Kinzo just could not load them right now, usually because the connection dropped.',
      )}
    >
      <NimboButton label={t('Try again')} busy={busy} onPress={onRetry} style={styles.button} />
    </ScreenNotice>
  );
}

/** Shown if no add-on is installed, or none has an enabled catalogue. */
export function HomeWithoutAddons({ plain = false }: { plain?: boolean }) {
  const hasAddons = useAddons(({ addons }) => addons.length > 0);
  return (
    <ScreenNotice
      plain={plain}
      icon={Layers}
      title={hasAddons ? t('No catalog is switched on') : t('Add your first addon')}
      text={
        hasAddons
          ? t('Your addons are switched off or have no catalogs. Switch one on, or add another.')
          : t('Films and series come from addons. Add one to see its catalogs here.')
      }
    >
      <AddonsButton style={styles.button} />
    </ScreenNotice>
  );
}

/** Shown if the catalogues have loaded, but their first pages have no titles for this profile. */
export function HomeWithoutTitles() {
  const navigation = useRootNavigation();
  return (
    <View style={styles.notice}>
      <ScreenNotice plain icon={Film} title={t('Nothing found yet')} text={t('There may be more in Discover.')}>
        <NimboButton
          label={t('Open Discover')}
          onPress={() => navigation.navigate('MainTabs', { screen: 'Search' })}
          style={styles.button}
        />
      </ScreenNotice>
    </View>
  );
}

/** Shown below Home's other rows if there are none from add-ons: a placeholder while they load, or the reason. */
export function WithoutAddonRows({ feed }: { feed: HomeFeed }) {
  if (feed.isLoading) {
    return (
      <View role="progressbar" aria-label={t('Loading')}>
        <SkeletonRows />
      </View>
    );
  }
  if (feed.loadFailed) return <HomeFailure plain busy={feed.refreshing} onRetry={feed.onRefresh} />;
  return feed.needsCatalogs && <HomeWithoutAddons plain />;
}

function SkeletonRows() {
  const rowWidth = homeRowWidth(useResponsiveLayout());
  const card = mediaCardSize(useCardLayout(), 'poster');
  const shown = Math.ceil(rowWidth / (card.width + scaleForTablet(MEDIA_ROW_GAP)));
  const posters = (
    <View style={styles.posters}>
      {[...Array(shown).keys()].map((index) => (
        <NimboSkeleton key={index} {...card} borderRadius={radius.md} style={styles.poster} />
      ))}
    </View>
  );
  return (
    <View style={[styles.rows, { maxWidth: rowWidth }]}>
      <NimboSkeleton width={132} height={16} borderRadius={radius.sm} />
      {posters}
      <NimboSkeleton width={172} height={16} borderRadius={radius.sm} style={styles.later} />
      {posters}
    </View>
  );
}

/** Placeholder for the hero and the first rows, in their final size to avoid layout shifts. */
export function HomeSkeleton() {
  const { darkBackground } = useThemeColors();
  const { width, height, isTablet } = useResponsiveLayout();
  return (
    <View role="progressbar" aria-label={t('Loading')} style={styles.screen}>
      <NimboIn distance={10}>
        <LoadingHeroBase
          height={isTablet ? compactHeroHeight(width, height) : heroGeometry(width, height).height}
          background={darkBackground}
        />
        <SkeletonRows />
      </NimboIn>
      <NimboAurora intensity={0.7} />
    </View>
  );
}

const styles = StyleSheet.create({
  button: { minWidth: 160, marginTop: 8 },
  notice: { height: 480 },
  screen: { flex: 1, overflow: 'hidden' },
  rows: { width: '100%', alignSelf: 'center', paddingTop: 4, paddingHorizontal: MEDIA_ROW_EDGE },
  posters: { flexDirection: 'row', columnGap: MEDIA_ROW_GAP, marginTop: 16 },
  poster: { flexShrink: 0 },
  later: { marginTop: 84 },
});
