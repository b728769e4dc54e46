import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { peekCachedMeta } from '#/addons/titles/catalogService';
import { useKidContentGuard } from '#/addons/titles/useKidContentGuard';
import { getBackgroundUrl, getLogoUrl } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { t } from '#/i18n/messages';
import { PlayerLoadingOverlay } from '#/playback/loading/PlayerLoadingOverlay';
import { useKeepFullScreen } from '#/playback/view/systemUi';
import { ArrowLeft } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { withAlpha } from '#/ui/theme/colors';
import { GLASS } from '#/ui/theme/glassTokens';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { showsCover } from '../autoPicks/nextStep';
import { AddonChips } from '../list/AddonChips';
import { SourcesRefreshButton } from '../list/SourcesRefreshButton';
import { P2pConnectingOverlay } from '../p2p/P2pConnectingOverlay';
import { useP2pPick } from '../p2p/useP2pPick';
import type { SourceScan } from '../search/sourceScan';
import { useSourceScan } from '../search/useSourceScan';
import { PhoneLayout } from './PhoneLayout';
import type { HeaderContent } from './SourcesTitle';
import { StreamsList } from './StreamsList';
import { sourcesHeaderTexts, streamsLoadingLabel } from './sourcesHeaderText';
import type { PartyScreenStore, StreamsStore } from './streamsStore';
import { TabletLayout } from './TabletLayout';
import { useStreams } from './useStreams';

/** Lists the sources of a film or an episode, or shows a cover while the app chooses one. */
export function StreamsScreen({ party }: { party: PartyScreenStore }) {
  const params = useRouteParams<'Streams'>();
  const styles = useThemedStyles(themedStyles);
  const navigation = useRootNavigation();
  const insets = useSafeAreaInsets();
  const scan = useSourceScan();
  const pick = useP2pPick();
  const streams = useStreams(params, scan, pick, party);
  const isHidden = useStoreWhileVisible(streams.store, showsCover);
  const resumeTime = useStoreWhileVisible(streams.store, (state) => state.resumeTime);
  useKidContentGuard(params.id, params.type);

  const header: HeaderContent = {
    ...sourcesHeaderTexts({ ...params, resumeTime }, peekCachedMeta(params.type, params.id)),
    art: getBackgroundUrl(params),
    logo: getLogoUrl(params),
  };
  return (
    <View style={styles.screen}>
      <Pressable
        role="button"
        aria-label={t('Back')}
        hitSlop={8}
        onPress={() => navigation.goBack()}
        style={[styles.back, { top: insets.top + 8 }]}
      >
        <ArrowLeft size={22} color="#fff" />
      </Pressable>
      {isHidden ? <Cover streams={streams} header={header} /> : <Page streams={streams} scan={scan} header={header} />}
      <P2pConnectingOverlay pick={pick} onCancel={streams.cancelOpening} />
    </View>
  );
}

function Cover({ streams, header }: { streams: StreamsStore; header: HeaderContent }) {
  useKeepFullScreen();
  const { params, scan, opening } = useStoreWhileVisible(streams.store, (state) => state);
  const { label, showProgress } = streamsLoadingLabel(params, scan.scanning && !opening);
  const progress = { completed: Object.keys(scan.responses).length, total: scan.queriedIds?.length ?? 0 };
  return (
    <PlayerLoadingOverlay
      title={params.title}
      imageUri={header.art}
      logoUri={header.logo}
      label={label}
      progress={showProgress ? progress : null}
    />
  );
}

function Page({ streams, scan, header }: { streams: StreamsStore; scan: SourceScan; header: HeaderContent }) {
  const styles = useThemedStyles(themedStyles);
  const scanning = useStoreWhileVisible(scan.store, (state) => state.scanning);
  const Layout = useResponsiveLayout().isWide ? TabletLayout : PhoneLayout;
  const refresh = <SourcesRefreshButton spinning={scanning} onPress={streams.refresh} />;
  return (
    <>
      {header.art && (
        <View style={styles.frost}>
          <NimboImage
            uri={header.art}
            blurRadius={GLASS.panelBlurRadius}
            placeholder={false}
            style={StyleSheet.absoluteFill}
          />
          <View style={styles.veil} />
        </View>
      )}
      <Layout
        header={header}
        filterRow={<AddonChips scan={scan} variant="screen" leading={refresh} />}
        renderList={(gap, onScrolled) => (
          <StreamsList streams={streams} scan={scan} gap={gap} onScrolled={onScrolled} />
        )}
      />
    </>
  );
}

const themedStyles = themed(({ darkBackground }) => ({
  screen: { flex: 1, backgroundColor: darkBackground, overflow: 'hidden' },
  frost: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  veil: {
    ...StyleSheet.absoluteFill,
    backgroundImage: `linear-gradient(to bottom, ${withAlpha(darkBackground, 0.46)}, ${withAlpha(darkBackground, 0.8)} 50%)`,
  },
  back: {
    position: 'absolute',
    start: 16,
    zIndex: 2,
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: 'rgba(0,0,0,0.42)',
  },
}));
