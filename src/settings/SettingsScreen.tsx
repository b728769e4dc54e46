import { type RouteProp, useRoute } from '@react-navigation/native';
import { type ComponentRef, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { ScrollView, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useLoaded } from '#/core/useLoaded';
import { boardService } from '#/feedback/board/boardService';
import { updateService } from '#/feedback/updates/updateService';
import { t } from '#/i18n/messages';
import { nativeModules } from '#/platform/device/nativeModules';
import { focusOpenedPage } from '#/platform/input/focus';
import { focusInsets } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { ChevronLeft } from '#/ui/icons/icons';
import { tabBarClearance } from '#/ui/layout/tabBarSize';
import { NimboIn } from '#/ui/motion/NimboIn';
import { type TabRoutes, useRootNavigation } from '#/ui/navigation/routes';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { DetailFooter } from '#/ui/settingRows/detailParts';
import { Row } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { AboutPage, FeedbackPage } from './about/AboutPage';
import { useUpdateCheck } from './about/useUpdateCheck';
import { AccountHeaderCard } from './account/AccountHeaderCard';
import { AccountPage } from './account/AccountPage';
import { ConnectionsPage, type OpenConnection, useConnectionTitle } from './connections/ConnectionsPage';
import { GeneralPage } from './general/GeneralPage';
import { AudioVideoPage } from './preferences/AudioVideoPage';
import { DownloadsPage } from './preferences/DownloadsPage';
import { PlaybackPage } from './preferences/PlaybackPage';
import { SubtitlesPage } from './preferences/SubtitlesPage';
import { CATEGORIES, pageTitle, type SettingsPageId } from './settingsCategories';
import { settingsColumnStyle } from './settingsColumnStyle';
import { SocialPage } from './social/SocialPage';

/** The Settings tab: the list of categories, or the page of one. */
export function SettingsScreen() {
  const styles = useThemedStyles(themedStyles);
  const { top, bottom } = useSafeAreaInsets();
  const [page, setPage] = useState<SettingsPageId | null>(null);
  const [connection, setConnection] = useState<OpenConnection | null>(null);
  const innerTitle = useConnectionTitle(connection);
  // Opens the page that `params` names. Every navigation creates a new object, even for the same page.
  const { params } = useRoute<RouteProp<TabRoutes, 'Settings'>>();
  const [followed, setFollowed] = useState<typeof params>();
  if (params && params !== followed) {
    setFollowed(params);
    setPage(params.page);
    setConnection(null);
  }
  // Loaded when the tab opens, so that the pages can show the results at once.
  const update = useUpdateCheck();
  const hasBoard = useHasBoard(page);
  const dolbyVision = useLoaded('status', async () => nativeModules.KinzoDolbyVision?.getStatus?.());

  const stepBack = () => (connection ? setConnection(null) : setPage(null));
  const hasPage = page !== null;
  useBackStep({ has: () => hasPage, run: stepBack });
  const pageView = useRef<ComponentRef<typeof View>>(null);
  useLayoutEffect(() => (hasPage ? focusOpenedPage(pageView.current) : undefined), [hasPage]);
  // Feedback and the pages of connections open from another page, so focus has to move again.
  const innerPage = page === 'feedback' ? page : connection?.kind;
  useLayoutEffect(() => (innerPage ? focusOpenedPage(pageView.current) : undefined), [innerPage]);

  const bodies: Record<SettingsPageId, ReactNode> = {
    general: <GeneralPage />,
    playback: <PlaybackPage />,
    'audio-video': <AudioVideoPage dolbyVision={dolbyVision} />,
    subtitles: <SubtitlesPage />,
    downloads: <DownloadsPage />,
    social: <SocialPage />,
    connections: <ConnectionsPage open={connection} onOpen={setConnection} />,
    about: <AboutPage update={update} onOpenFeedback={() => setPage('feedback')} />,
    account: <AccountPage />,
    feedback: <FeedbackPage hasBoard={hasBoard} />,
  };
  const clearance = tabBarClearance(bottom);
  const scroller = {
    showsVerticalScrollIndicator: false,
    style: focusInsets({ bottom: clearance }),
    contentContainerStyle: [settingsColumnStyle, { paddingBottom: clearance }],
  };

  return (
    <View style={[styles.screen, { paddingTop: top }]}>
      {/* Hidden rather than unmounted, to keep its scroll position. */}
      <View style={[styles.page, page && styles.hidden]}>
        <View style={[settingsColumnStyle, styles.header]}>
          <Text role="heading" style={styles.title}>
            {t('Settings')}
          </Text>
        </View>
        <ScrollView {...scroller}>
          <MainPage onOpen={setPage} />
        </ScrollView>
      </View>
      {page && (
        <View ref={pageView} style={styles.page}>
          <View style={[settingsColumnStyle, styles.header]}>
            <NimboPressable
              role="button"
              aria-label={innerTitle ? t('Back to {title}', { title: pageTitle(page) }) : t('Back to settings')}
              haptic="selection"
              hitSlop={8}
              onPress={stepBack}
              style={styles.back}
            >
              <ChevronLeft size={24} color="#fff" />
            </NimboPressable>
            <Text role="heading" numberOfLines={1} style={[styles.title, styles.pageTitle]}>
              {innerTitle ?? pageTitle(page)}
            </Text>
          </View>
          <ScrollView key={`${page} ${connection?.kind}`} keyboardShouldPersistTaps="handled" {...scroller}>
            <NimboIn>{bodies[page]}</NimboIn>
          </ScrollView>
        </View>
      )}
    </View>
  );
}

/**
 * Whether the backend has a feedback board. The tab stays mounted, so a failed request is repeated whenever a page
 * opens.
 */
function useHasBoard(page: SettingsPageId | null): boolean {
  const [hasBoard, setHasBoard] = useState(false);
  const isOffered = useLoaded(page ?? 'list', () => boardService.boardAvailable());
  if (isOffered && !hasBoard) setHasBoard(true);
  return hasBoard;
}

function MainPage({ onOpen }: { onOpen: (page: SettingsPageId) => void }) {
  const navigation = useRootNavigation();
  const categories = CATEGORIES();
  return (
    <>
      <NimboIn index={0}>
        <AccountHeaderCard />
      </NimboIn>
      <SettingsGroup>
        {categories.map((category, index) => (
          <NimboIn key={category.id} index={index + 2}>
            <Row
              icon={category.icon}
              label={category.title}
              sublabel={category.subtitle}
              sublabelLines={3}
              onPress={() => (category.route ? navigation.navigate(category.route) : onOpen(category.id))}
              last={index === categories.length - 1}
            />
          </NimboIn>
        ))}
      </SettingsGroup>
      <DetailFooter text={t('Kinzo v{getCurrentVersion}', { getCurrentVersion: updateService.getCurrentVersion() })} />
    </>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  page: { flex: 1 },
  hidden: { display: 'none' },
  header: { flexDirection: 'row', alignItems: 'center', gap: 8, padding: 20, paddingTop: 16, paddingBottom: 8 },
  title: { flex: 1, color: colors.text, fontSize: 28, lineHeight: 40, fontWeight: '800' },
  pageTitle: { fontSize: 22, lineHeight: 28 },
  back: { width: 40, height: 40, marginStart: -10, alignItems: 'center', justifyContent: 'center', borderRadius: 20 },
}));
