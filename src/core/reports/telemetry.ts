import { API_BASE_URL, PRODUCTION_API_BASE_URL } from '#/core/constants';
import { fetchNetworkState, type NetworkState } from '#/core/network';
import { readActiveSettings } from '#/core/settings/storedSettings';
import { type KeyValueStorage, keyValueStorage } from '#/core/storage';
import { randomText } from '#/core/values/randomText';
import { type AppStateValue, currentAppState } from '#/platform/device/appState';
import { type DeviceFacts, deviceFacts } from '#/platform/device/deviceFacts';
import { type NativeModules, nativeModules } from '#/platform/device/nativeModules';
import { onUncaughtError } from '#/platform/device/uncaughtErrors';
import { type HttpFunction, httpRequest } from '#/platform/http';
import { attemptBreadcrumbs, FEEDBACK_TRAIL_MAX, feedbackTrail, sessionBreadcrumbs } from './breadcrumbs';
import { compactStack, MAX_STACK_CHARS } from './compactStack';
import {
  mediaServerFailure,
  type OperationFailure,
  operationErrorType,
  operationSignature,
  signatureContextKey,
} from './failures';
import { type FriendsFailure, friendsReportFields } from './friendsFailures';
import { type NativeCrashRecord, nativeCrashContext, readNativeCrash } from './nativeCrash';
import { createReportGate } from './reportGate';
import { safeScrubStack, scrubContext, scrubMessage, scrubStack } from './scrub';
import {
  commonReportTokens,
  foregroundFromAppState,
  nextVersionRecord,
  parseVersionRecord,
  previousVersionFor,
  type VersionRecord,
  withCommonTokens,
} from './telemetryVersion';

export type TelemetryCategory = 'api' | 'addon' | 'sync' | 'party' | 'playback' | 'friends' | 'crash' | 'other';

/** What went wrong, in words that name no person, title or address. Texts are scrubbed and cut all the same. */
export interface TelemetryEvent {
  category: TelemetryCategory;
  errorType: string;
  errorCode?: string | undefined;
  stage?: string | undefined;
  message?: string | undefined;
  stack?: string | undefined;
  /** Tokens of the form key=value, with blanks between them. */
  context?: string | undefined;
  [more: string]: unknown;
}

export interface PlaybackErrorReport {
  errorType: string;
  errorCode?: string | undefined;
  engine?: string | undefined;
  stage?: string | undefined;
  codec?: string | undefined;
  message?: string | undefined;
  stack?: string | undefined;
  context?: string | undefined;
}

export interface FeedbackDiagnostics {
  appVersion: string | undefined;
  os: 'android';
  osVersion: string;
  device: string | undefined;
  sessionId: string;
  screen: string | undefined;
  breadcrumbs: string[];
}

const VERSION_RECORD_KEY = 'telemetry_version_record';
const MAX_TRAIL = 12;
const MAX_UNCAUGHT = 10;
const MAX_OPERATIONS = 20;
const MAX_FRIENDS_REPORTS = 30;
const MAX_NATIVE_CRASHES = 10;
const MAX_MUTED_CHARS = 1500;

/** Developers' own failures do not belong among those of real users. */
function telemetryMuted(
  isDevelopmentBuild: boolean,
  isDebugBuild: boolean,
  baseURL: string,
  productionURL = PRODUCTION_API_BASE_URL,
): boolean {
  return (isDevelopmentBuild || isDebugBuild) && baseURL === productionURL;
}

export interface TelemetryServices {
  baseURL: string;
  productionURL?: string | undefined;
  http: HttpFunction;
  storage: KeyValueStorage;
  device: DeviceFacts;
  native: NativeModules;
  readNetwork(): Promise<NetworkState>;
  appState(): AppStateValue;
  onUncaughtError(listener: (error: unknown) => void): unknown;
  now(): number;
}

function readVersionRecord({ storage, device, now }: TelemetryServices): VersionRecord | undefined {
  try {
    const stored = parseVersionRecord(storage.getItem(VERSION_RECORD_KEY));
    const record = nextVersionRecord(stored, device.appVersion, now());
    if (record && record !== stored) storage.setJSON(VERSION_RECORD_KEY, record);
    return record;
  } catch {
    return undefined;
  }
}

function newSessionId(now: number): string {
  try {
    return crypto.randomUUID();
  } catch {
    return `${now.toString(36)}${randomText(8)}`;
  }
}

/**
 * Tells the app's makers what fails, as long as the user lets it. Reporting never delays or fails its caller: what
 * can't be sent is dropped. All counts and caps are those of one run.
 */
export function createTelemetry(services: TelemetryServices) {
  const { baseURL, productionURL, http, storage, device, native, readNetwork, appState, now } = services;
  const startedAt = now();
  const { appVersion, model } = device;
  const osVersion = device.osVersion ?? String(device.platformVersion);
  const versionRecord = readVersionRecord(services);
  const sessionId = newSessionId(startedAt);
  const isMuted = telemetryMuted(
    device.isDevelopmentBuild,
    native.KinzoDolbyVision?.isDebugBuild === true,
    baseURL,
    productionURL,
  );
  const envelope = {
    platform: 'mobile',
    os: 'android',
    appVersion,
    deviceModel: model,
    osVersion: `android ${osVersion}`,
    sessionId,
  };

  let isDisabled = false;
  let isLaunchSent = false;
  let isCrashReporterInstalled = false;
  let friendsReports = 0;
  let screenTrail: string[] = [];
  const operations = createReportGate(MAX_OPERATIONS);
  const uncaught = createReportGate(MAX_UNCAUGHT);

  async function post(path: string, body: Record<string, unknown>): Promise<boolean> {
    try {
      const answer = await http({
        url: `${baseURL}${path}`,
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      });
      return answer.status >= 200 && answer.status < 300;
    } catch {
      return false;
    }
  }

  async function postEvent(path: string, fields: Record<string, unknown>): Promise<boolean> {
    if (!isMuted) return post(path, { ...envelope, ...fields });
    console.log(`KinzoTelemetry would send ${path} ${JSON.stringify(fields).slice(0, MAX_MUTED_CHARS)}`);
    return true;
  }

  function withFacts(context: string | undefined): string | undefined {
    const common = commonReportTokens({
      upMs: now() - startedAt,
      foreground: foregroundFromAppState(appState()),
      prev: previousVersionFor(versionRecord, appVersion, now()),
    });
    return scrubContext(withCommonTokens(common, context));
  }

  function reportError(event: TelemetryEvent): void {
    if (isDisabled) return;
    void postEvent('/telemetry/event', {
      ...event,
      errorCode: event.errorCode?.slice(0, 80),
      stage: event.stage?.slice(0, 40),
      message: scrubMessage(event.message),
      stack: scrubStack(event.stack?.slice(0, MAX_STACK_CHARS)),
      context: withFacts(event.context),
    });
  }

  async function reportWhenOnline(
    category: TelemetryCategory,
    stage: string,
    failure: OperationFailure,
    context: string | undefined,
  ): Promise<void> {
    const key = signatureContextKey(context);
    const signature = `${operationSignature(category, stage, failure)}${key && `|${key}`}`;
    if (!operations.wouldAdmit(signature)) return;
    // A failure while offline says nothing, and must not use up the one report of the same failure online.
    if (!(await readNetwork()).isConnected || isDisabled || !operations.admit(signature)) return;
    const { code } = failure;
    reportError({
      category,
      errorType: operationErrorType(stage, failure),
      message: code,
      errorCode: code,
      stage,
      context,
    });
  }

  function reportOperationFailure(
    category: TelemetryCategory,
    stage: string,
    failure: OperationFailure | null | undefined,
    context?: string,
  ): void {
    if (isDisabled || !failure) return;
    reportWhenOnline(category, stage, failure, context).catch(() => {});
  }

  function reportFriendsFailure(stage: string, failure: FriendsFailure, context?: string): void {
    if (friendsReports >= MAX_FRIENDS_REPORTS) return;
    friendsReports += 1;
    reportError({ category: 'friends', ...friendsReportFields(stage, failure, context) });
  }

  function reportMediaServerFailure(kind: string, error: unknown, context?: string): void {
    reportOperationFailure('other', `media_server_${kind}`, mediaServerFailure(error), context);
  }

  function reportPlaybackError(report: PlaybackErrorReport): void {
    if (isDisabled) return;
    void postEvent('/telemetry/playback-error', {
      ...report,
      message: scrubMessage(report.message),
      stack: scrubStack(report.stack),
      context: withFacts(report.context),
    });
  }

  /** The engine is "exoplayer" or "mpv". */
  function reportPlaybackStarted(engine: string, source?: string, extra: Readonly<Record<string, unknown>> = {}): void {
    if (isDisabled || isMuted) return;
    void post('/telemetry/start', { platform: 'mobile', appVersion, engine, ...(source && { source }), ...extra });
  }

  function reportAppLaunch(): void {
    if (isLaunchSent || isDisabled || isMuted) return;
    isLaunchSent = true;
    void post('/telemetry/launch', { platform: 'mobile', os: 'android', appVersion });
  }

  function setPlaybackTelemetryDisabled(disabled: boolean): void {
    isDisabled = disabled;
    try {
      native.KinzoNativeCrash?.setEnabled(!disabled);
    } catch {
      // The device's own recorder then stays as it was.
    }
  }

  /** Before the settings are there: what the last active profile chose. */
  function applyStoredTelemetryConsent(): void {
    setPlaybackTelemetryDisabled(readActiveSettings(storage)?.errorReportingEnabled === false);
  }

  function reportUncaught(error: unknown): void {
    const { name, message } = (error ?? {}) as { name?: unknown; message?: unknown };
    const errorCode = typeof name === 'string' && name ? name : 'Error';
    const scrubbed = scrubMessage(message || String(error ?? 'unknown')) || 'unknown';
    if (!uncaught.admit(`${errorCode}:${scrubbed}`)) return;
    reportError({ category: 'crash', errorType: 'uncaught', message: scrubbed, errorCode, stack: compactStack(error) });
  }

  function installCrashReporter(): void {
    if (isCrashReporterInstalled) return;
    isCrashReporterInstalled = true;
    services.onUncaughtError((error) => {
      try {
        reportUncaught(error);
      } catch {
        // A report about an error must not become the next error.
      }
    });
  }

  function postNativeCrash(record: NativeCrashRecord): Promise<boolean> {
    return postEvent('/telemetry/event', {
      category: 'crash',
      errorType: record.errorType,
      errorCode: 'native-android',
      message: scrubMessage(record.message),
      stack: safeScrubStack(record.stack),
      ...(record.appVersion && { appVersion: record.appVersion }),
      context: nativeCrashContext(record, appVersion),
    });
  }

  async function flushPendingNativeCrashes(): Promise<void> {
    reportAppLaunch();
    const recorder = native.KinzoNativeCrash;
    if (!recorder) return;
    try {
      if (isDisabled) return recorder.setEnabled(false);
      for (const pending of (await recorder.pending()).slice(0, MAX_NATIVE_CRASHES)) {
        const record = readNativeCrash(pending);
        // One that could not be sent stays with the recorder until the next start.
        if (record && (await postNativeCrash(record))) await recorder.acknowledge(record.id);
      }
    } catch {
      // What is left waits for the next start.
    }
  }

  function setCrashScreen(name: string): void {
    if (!name) return;
    if (screenTrail.at(-1) !== name) screenTrail = [...screenTrail, name].slice(-MAX_TRAIL);
    try {
      native.KinzoNativeCrash?.setScreen(name);
    } catch {
      // Only the device's own crash records miss it.
    }
  }

  function feedbackDiagnostics({
    attempt = attemptBreadcrumbs.snapshot(),
    playback = sessionBreadcrumbs.snapshot(),
    addonSummary,
  }: {
    attempt?: string;
    playback?: string;
    addonSummary?: string;
  } = {}): FeedbackDiagnostics {
    const screens = screenTrail.map((name) => `screen ${name}`);
    const breadcrumbs = feedbackTrail(screens, attempt, playback, addonSummary)
      .map(scrubMessage)
      .filter((entry): entry is string => !!entry)
      .slice(-FEEDBACK_TRAIL_MAX);
    return {
      appVersion,
      os: 'android',
      osVersion,
      device: model,
      sessionId,
      screen: screenTrail.at(-1),
      breadcrumbs,
    };
  }

  return {
    setPlaybackTelemetryDisabled,
    applyStoredTelemetryConsent,
    installCrashReporter,
    flushPendingNativeCrashes,
    reportAppLaunch,
    reportError,
    reportOperationFailure,
    reportFriendsFailure,
    reportMediaServerFailure,
    reportPlaybackError,
    reportPlaybackStarted,
    setCrashScreen,
    feedbackDiagnostics,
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
  storage: keyValueStorage,
  device: deviceFacts,
  native: nativeModules,
  readNetwork: fetchNetworkState,
  appState: currentAppState,
  onUncaughtError,
  now: Date.now,
});
