import { PRODUCTION_API_BASE_URL } from '#/core/constants';
import { readActiveSettings } from '#/core/settings/storedSettings';
import { randomText } from '#/core/values/randomText';
import { MAX_STACK_CHARS } from './compactStack';
import { scrubContext, scrubMessage, scrubStack } from './scrub';
import type { PlaybackErrorReport, TelemetryEvent, TelemetryServices } from './telemetryTypes';
import {
  commonReportTokens,
  foregroundFromAppState,
  nextVersionRecord,
  parseVersionRecord,
  previousVersionFor,
  type VersionRecord,
  withCommonTokens,
} from './telemetryVersion';

const VERSION_RECORD_KEY = 'telemetry_version_record';
const MAX_MUTED_CHARS = 1500;

/** Whether reports are only logged: those of a development build don't belong among the reports of real users. */
function telemetryMuted(
  isDevelopmentBuild: boolean,
  isDebugBuild: boolean,
  baseURL: string,
  productionURL = PRODUCTION_API_BASE_URL,
): boolean {
  return (isDevelopmentBuild || isDebugBuild) && baseURL === productionURL;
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
 * Sends reports with details of this run, unless the user has turned them off. Private data is removed from their
 * texts. Reports that can't be sent are dropped.
 */
export function createReportSender(services: TelemetryServices) {
  const { baseURL, productionURL, http, storage, device, native, appState, now } = services;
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

  async function post(path: string, body: Record<string, unknown>): Promise<boolean> {
    try {
      const response = await http({
        url: `${baseURL}${path}`,
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      });
      return response.status >= 200 && response.status < 300;
    } catch {
      return false;
    }
  }

  async function postEvent(path: string, fields: Record<string, unknown>): Promise<boolean> {
    if (!isMuted) return post(path, { ...envelope, ...fields });
    console.log(`KinzoTelemetry would send ${path} ${JSON.stringify(fields).slice(0, MAX_MUTED_CHARS)}`);
    return true;
  }

  function withInfo(context: string | undefined): string | undefined {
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
      context: withInfo(event.context),
    });
  }

  function reportPlaybackError(report: PlaybackErrorReport): void {
    if (isDisabled) return;
    void postEvent('/telemetry/playback-error', {
      ...report,
      message: scrubMessage(report.message),
      stack: scrubStack(report.stack),
      context: withInfo(report.context),
    });
  }

  /** `engine` is "exoplayer" or "mpv". */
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
      // The device's crash recorder keeps its previous setting.
    }
  }

  /** Applies the last active profile's choice about error reports, before the settings are loaded. */
  function applyStoredTelemetryConsent(): void {
    setPlaybackTelemetryDisabled(readActiveSettings(storage)?.errorReportingEnabled === false);
  }

  return {
    run: { appVersion, osVersion, model, sessionId },
    isDisabled: () => isDisabled,
    postEvent,
    reportError,
    reportPlaybackError,
    reportPlaybackStarted,
    reportAppLaunch,
    setPlaybackTelemetryDisabled,
    applyStoredTelemetryConsent,
  };
}

export type ReportSender = ReturnType<typeof createReportSender>;
