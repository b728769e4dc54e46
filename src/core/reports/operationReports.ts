import {
  mediaServerFailure,
  type OperationFailure,
  operationErrorType,
  operationSignature,
  signatureContextKey,
} from './failures';
import { type FriendsFailure, friendsReportFields } from './friendsFailures';
import { createReportGate } from './reportGate';
import type { ReportSender } from './reportSender';
import type { TelemetryCategory, TelemetryServices } from './telemetryTypes';

const MAX_OPERATIONS = 20;
const MAX_FRIENDS_REPORTS = 30;

/** Reports failed requests, up to a limit for each run of the app. */
export function createOperationReports({ isDisabled, reportError }: ReportSender, { readNetwork }: TelemetryServices) {
  const operations = createReportGate(MAX_OPERATIONS);
  let friendsReports = 0;

  async function reportWhenOnline(
    category: TelemetryCategory,
    stage: string,
    failure: OperationFailure,
    context: string | undefined,
  ): Promise<void> {
    const key = signatureContextKey(context);
    const signature = `${operationSignature(category, stage, failure)}${key && `|${key}`}`;
    if (!operations.wouldAdmit(signature)) return;
    // Each failure is reported once. One that happens offline isn't reported, and doesn't count.
    if (!(await readNetwork()).isConnected || isDisabled() || !operations.admit(signature)) return;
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
    if (isDisabled() || !failure) return;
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

  return { reportOperationFailure, reportFriendsFailure, reportMediaServerFailure };
}
