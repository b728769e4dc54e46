import { DarkTheme, NavigationContainer, type Theme } from '@react-navigation/native';
import { type ComponentType, type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { onActiveProfileLost } from '#/account/profileLost';
import { retryFailedArt } from '#/cards/artwork/artEnv';
import { setCrashScreen } from '#/core/reports/telemetry';
import { useAuth, useAuthStore } from '#/core/session/AuthProvider';
import { getAccessToken, tokenStore } from '#/core/session/tokenStore';
import { useFeedbackReplyCount } from '#/feedback/feedbackUi';
import { t } from '#/i18n/messages';
import { onAppStateChange } from '#/platform/device/appState';
import { createScreenStack } from '#/platform/views/navigation/screenStack';
import { createScreenTabs } from '#/platform/views/navigation/screenTabs';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { UserMinus } from '#/ui/icons/icons';
import { APP_FONT_FAMILY } from '#/ui/layout/GlobalTextDefaults';
import { navigationRef, resetToAuth, resetToProfileSelect } from '#/ui/navigation/navigationRef';
import type { RootRoute, RootRoutes, TabRoutes } from '#/ui/navigation/routes';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { decideFirstRoute, type SessionState } from './firstRoute';
import { KinzoTabBar } from './KinzoTabBar';
import { saveTabForReload, stateAfterReload } from './reloadedTab';
import { ScreenBoundary } from './ScreenBoundary';
import { preloadScreen, preloadTabs, rootScreens, tabScreens } from './screens';

const Stack = createScreenStack<RootRoutes>();
const Tabs = createScreenTabs<TabRoutes>();

/** In the order of the tab bar. */
const TABS = ['Home', 'Search', 'Library', 'Calendar', 'Settings'] as const;
const namesOf = <Table extends object>(table: Table) => Object.keys(table) as (keyof Table)[];

/** Limits a rendering error to its screen. */
const aroundScreen = ({ children }: { children: ReactNode }) => <ScreenBoundary>{children}</ScreenBoundary>;

function MainTabs() {
  const replyCount = useFeedbackReplyCount();
  const { darkBackground } = useThemeColors();
  useEffect(() => preloadTabs('Library', 'Search', 'Calendar'), []);
  return (
    <Tabs.Navigator
      tabBar={(bar) => <KinzoTabBar {...bar} counts={{ Settings: replyCount }} />}
      screenLayout={aroundScreen}
      screenOptions={{ backgroundColor: darkBackground }}
    >
      {TABS.map((name) => (
        <Tabs.Screen key={name} name={name} component={tabScreens[name]} />
      ))}
    </Tabs.Navigator>
  );
}

const screens: Record<RootRoute, ComponentType> = { ...rootScreens, MainTabs };

function useNavigationTheme(): Theme {
  const colors = useThemeColors();
  const font = (fontWeight: Theme['fonts']['regular']['fontWeight']) => ({ fontFamily: APP_FONT_FAMILY, fontWeight });
  return {
    ...DarkTheme,
    colors: {
      primary: colors.primary,
      background: colors.darkBackground,
      card: colors.darkSurface,
      text: colors.white,
      border: colors.border,
      notification: colors.primary,
    },
    fonts: { regular: font('400'), medium: font('500'), bold: font('700'), heavy: font('900') },
  };
}

/** Opens sign-in when the session is lost, and the profile picker when the active profile is deleted. */
function useRedirectOnLoss(hasSession: boolean): void {
  // Counts deletions of the active profile. Each opens the profile picker, but from an effect, since a new navigation
  // stack accepts no actions before its own effects have run.
  const [lostProfiles, setLostProfiles] = useState(0);
  const { showDialog, closeDialogs } = useDialog();
  const auth = useAuthStore();
  const onLost = useEffectEvent(() => {
    setLostProfiles((count) => count + 1);
    showDialog({
      title: t('Profile deleted'),
      message: t('The profile that was in use here was deleted on another device.'),
      icon: UserMinus,
      isQueued: true,
    });
  });
  useEffect(() => onActiveProfileLost(() => onLost()), []);
  // Closes dialogs of an account that was signed out. Subscribes to the store, because an effect would run too late and
  // also close the message about the sign-out.
  useEffect(
    () => auth.subscribe(({ user }, { user: before }) => before && before.id !== user?.id && closeDialogs()),
    [auth, closeDialogs],
  );
  useEffect(() => {
    if (lostProfiles > 0) resetToProfileSelect();
  }, [lostProfiles]);
  useEffect(() => {
    if (!hasSession) resetToAuth();
  }, [hasSession]);
}

/**
 * Checks the session when the app becomes active, since another device may have ended it. Doesn't interrupt a film: a
 * session that ended meanwhile is noticed when the player closes. Opening another screen triggers no check, since the
 * sign-in form would replace the screen that the user has just opened.
 */
function useSessionChecks(): void {
  const auth = useAuthStore();
  useEffect(() => {
    const isFilmOpen = () => navigationRef.isReady() && navigationRef.getCurrentRoute()?.name === 'Player';
    let wasFilmOpen = isFilmOpen();
    const checkAfterFilm = async () => {
      const isClosed = wasFilmOpen && !isFilmOpen();
      wasFilmOpen = isFilmOpen();
      // If no session is stored any more, the backend has rejected it, so the account is checked.
      if (isClosed && !getAccessToken() && !(await tokenStore.hasStoredSession())) auth.getState().checkAccount();
    };
    const ends = [
      onAppStateChange((state) => state === 'active' && !isFilmOpen() && auth.getState().checkAccount()),
      navigationRef.addListener('state', () => void checkAfterFilm()),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [auth]);
}

/** The first screen, once the session is known and the screen's code has loaded. Later changes don't affect it. */
function useFirstRoute(session: SessionState): RootRoute | undefined {
  const [firstRoute, setFirstRoute] = useState<RootRoute>();
  const decided = firstRoute ?? decideFirstRoute(session);
  useEffect(() => {
    if (!decided) return;
    let isCurrent = true;
    void preloadScreen(decided).then(() => {
      if (isCurrent) setFirstRoute(decided);
    });
    return () => {
      isCurrent = false;
    };
  }, [decided]);
  return firstRoute;
}

/** The stack of all screens. Renders once the first screen is known. */
export function AppNavigator({ onReady }: { onReady: () => void }) {
  const { user, isGuest, isLoading: isSessionLoading, wasSessionEnded } = useAuth();
  const hasActiveProfile = useProfiles((state) => state.activeProfile !== null);
  const areProfilesReady = useProfiles((state) => state.isReady);
  const theme = useNavigationTheme();
  const firstRoute = useFirstRoute({ user, isGuest, isSessionLoading, hasActiveProfile, areProfilesReady });
  // If a guest signs up, and the new session ends before the email address is confirmed, `isGuest` is true again.
  // Sign-in must open anyway.
  useRedirectOnLoss(!wasSessionEnded && (user !== null || isGuest));
  useSessionChecks();
  useEffect(() => preloadTabs('Home'), []);

  if (!firstRoute) return <View style={[styles.fill, { backgroundColor: theme.colors.background }]} />;

  const reportScreen = () => {
    setCrashScreen(navigationRef.getCurrentRoute()?.name ?? '');
    saveTabForReload(navigationRef.getRootState());
  };
  return (
    <NavigationContainer
      ref={navigationRef}
      initialState={stateAfterReload(firstRoute)}
      theme={theme}
      documentTitle={{ enabled: false }}
      onReady={() => {
        reportScreen();
        onReady();
      }}
      onStateChange={() => {
        reportScreen();
        retryFailedArt();
      }}
    >
      <View role="main" style={styles.fill}>
        <Stack.Navigator
          initialRouteName={firstRoute}
          screenLayout={aroundScreen}
          screenOptions={{ animation: 'fade', backgroundColor: theme.colors.background }}
        >
          {namesOf(screens).map((name) => (
            <Stack.Screen
              key={name}
              name={name}
              component={screens[name]}
              {...(name === 'Player' && { options: { animation: 'none', backgroundColor: '#000' } })}
            />
          ))}
        </Stack.Navigator>
      </View>
    </NavigationContainer>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
