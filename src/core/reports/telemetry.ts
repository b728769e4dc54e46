import { API_BASE_URL, PRODUCTION_API_BASE_URL } from '#/core/constants';
import { fetchNetworkState } from '#/core/network';
import { storage } from '#/core/storage';
import { currentAppState } from '#/platform/device/appState';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { nativeModules } from '#/platform/device/nativeModules';
import { onUncaughtError } from '#/platform/device/uncaughtErrors';
import { httpRequest } from '#/platform/http';
import { createCrashReports } from './crashReports';
import { createOperationReports } from './operationReports';
import { createReportSender } from './reportSender';
import { createScreenTrail } from './screenTrail';
import type { TelemetryServices } from './telemetryTypes';

/** Reports failures to the app's developers, unless the user has turned this off. Never delays its caller or throws. */
export function createTelemetry(services: TelemetryServices) {
  const sender = createReportSender(services);
  return {
    ...sender,
    ...createOperationReports(sender, services),
    ...createCrashReports(sender, services),
    ...createScreenTrail(sender, services),
  };
}

export const {
  setPlaybackTelemetryDisabled,
  applyStoredTelemetryConsent,
  installCrashReporter,
  flushPendingNativeCrashes,
  reportError,
  reportOperationFailure,
  reportFriendsFailure,
  reportMediaServerFailure,
  reportPlaybackError,
  reportPlaybackStarted,
  setCrashScreen,
  feedbackDiagnostics,
} = createTelemetry({
  baseURL: API_BASE_URL,
  productionURL: PRODUCTION_API_BASE_URL,
  http: httpRequest,
  storage,
  device: deviceInfo,
  native: nativeModules,
  readNetwork: fetchNetworkState,
  appState: currentAppState,
  onUncaughtError,
  now: Date.now,
});
