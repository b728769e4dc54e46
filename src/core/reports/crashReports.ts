import { compactStack } from './compactStack';
import { type NativeCrashRecord, nativeCrashContext, readNativeCrash } from './nativeCrash';
import { createReportGate } from './reportGate';
import type { ReportSender } from './reportSender';
import { safeScrubStack, scrubMessage } from './scrub';
import type { TelemetryServices } from './telemetryTypes';

const MAX_UNCAUGHT = 10;
const MAX_NATIVE_CRASHES = 10;

/** Reports uncaught errors, and native crashes that were recorded before this start. */
export function createCrashReports(sender: ReportSender, services: TelemetryServices) {
  const { isDisabled, postEvent, reportError, reportAppLaunch } = sender;
  const { native, device } = services;
  const uncaught = createReportGate(MAX_UNCAUGHT);
  let isCrashReporterInstalled = false;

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
        // Ignored, since an error thrown here would itself be reported as uncaught, and so on.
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
      context: nativeCrashContext(record, device.appVersion),
    });
  }

  async function flushPendingNativeCrashes(): Promise<void> {
    reportAppLaunch();
    const recorder = native.KinzoNativeCrash;
    if (!recorder) return;
    try {
      if (isDisabled()) return recorder.setEnabled(false);
      for (const pending of (await recorder.pending()).slice(0, MAX_NATIVE_CRASHES)) {
        const record = readNativeCrash(pending);
        // A crash that couldn't be sent stays recorded until the next start.
        if (record && (await postNativeCrash(record))) await recorder.acknowledge(record.id);
      }
    } catch {
      // The remaining crashes wait for the next start.
    }
  }

  return { installCrashReporter, flushPendingNativeCrashes };
}
