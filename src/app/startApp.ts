import { applyStoredTelemetryConsent, flushPendingNativeCrashes, installCrashReporter } from '#/core/reports/telemetry';
import { setRootBackground } from '#/platform/device/screen';
import { onBackPress } from '#/platform/input/back';
import { mountRoot } from '#/platform/root';
import { goBackOneScreen } from '#/ui/navigation/navigationRef';
import { THEME_CATALOG } from '#/ui/theme/palettes';
import { App } from './App';

export function startApp(): void {
  applyStoredTelemetryConsent();
  installCrashReporter();
  void flushPendingNativeCrashes();
  setRootBackground(THEME_CATALOG.nimbo.background0);
  // First to listen and so last to be asked, after whatever is open above the screens.
  onBackPress(goBackOneScreen);
  mountRoot(App);
}
