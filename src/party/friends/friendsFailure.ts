import { describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import { reportFriendsFailure } from '#/core/reports/telemetry';
import type { DialogRequest } from '#/ui/dialogs/DialogProvider';
import { AlertTriangle } from '#/ui/icons/icons';

/** Reports a failure and returns its text for the user. */
export function explainFriendsFailure(stage: string, error: unknown, fallback: string, context?: string): string {
  const failure = describeFriendsFailure(error);
  reportFriendsFailure(stage, failure, context);
  return friendsErrorText(failure, fallback);
}

export const failureDialog = (title: string, message: string): DialogRequest => ({
  title,
  message,
  icon: AlertTriangle,
  destructive: true,
});
