import { applyStoredTelemetryConsent, flushPendingNativeCrashes, installCrashReporter } from '#/core/telemetry';
import { onBackPress } from '#/platform/back';
import { mountRoot } from '#/platform/root';
import { setRootBackground } from '#/platform/screen';
import { THEME_CATALOG } from '#/ui/palettes';
import { App } from './App';
import { goBackOneScreen } from './navigationRef';

export function startApp(): void {
  applyStoredTelemetryConsent();
  installCrashReporter();
  void flushPendingNativeCrashes();
  setRootBackground(THEME_CATALOG.nimbo.background0);
  // First to listen and so last to be asked, after whatever is open above the screens.
  onBackPress(goBackOneScreen);
  mountRoot(App);
}
