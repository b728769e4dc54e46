import { profileService } from '#/account/profileService';
import { applyStoredTelemetryConsent, flushPendingNativeCrashes, installCrashReporter } from '#/core/reports/telemetry';
import { authService } from '#/core/session/authService';
import { guestSession } from '#/core/session/guestSession';
import { setRootBackground } from '#/platform/device/screen';
import { onBackPress } from '#/platform/input/back';
import { mountRoot } from '#/platform/root';
import { handleBackPress } from '#/ui/navigation/back';
import { THEME_CATALOG } from '#/ui/theme/palettes';
import { App } from './App';
import { preloadScreen } from './navigation/screens';

export function startApp(): void {
  // Users with a session, and guests, start on Home. Its code loads behind the splash screen.
  if (authService.getStoredUser() || guestSession.isGuest()) void preloadScreen('MainTabs');
  applyStoredTelemetryConsent();
  installCrashReporter();
  void flushPendingNativeCrashes();
  // After the crash reports, since the last profile decides whether they may be sent.
  profileService.forgetProfileOfOtherTab();
  setRootBackground(THEME_CATALOG.nimbo.background0);
  // The newest listener is called first, so dialogs handle back before this one.
  onBackPress(handleBackPress);
  mountRoot(App);
}
