import { attemptBreadcrumbs, FEEDBACK_TRAIL_MAX, feedbackTrail, sessionBreadcrumbs } from './breadcrumbs';
import type { ReportSender } from './reportSender';
import { scrubMessage } from './scrub';
import type { TelemetryServices } from './telemetryTypes';

interface FeedbackDiagnostics {
  appVersion: string | undefined;
  os: 'android';
  osVersion: string;
  device: string | undefined;
  sessionId: string;
  screen: string | undefined;
  breadcrumbs: string[];
}

const MAX_TRAIL = 12;

/** Records the visited screens, for crash reports and feedback. */
export function createScreenTrail({ run }: ReportSender, { native }: TelemetryServices) {
  const { appVersion, osVersion, model, sessionId } = run;
  let screenTrail: string[] = [];

  function setCrashScreen(name: string): void {
    if (!name) return;
    if (screenTrail.at(-1) !== name) screenTrail = [...screenTrail, name].slice(-MAX_TRAIL);
    try {
      native.KinzoNativeCrash?.setScreen(name);
    } catch {
      // Errors are ignored, since only reports of native crashes need this call.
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

  return { setCrashScreen, feedbackDiagnostics };
}
