import { addonService } from '#/addons/addonService';
import { addonSummaryCrumb } from '#/addons/streams/streamAvailability';
import { feedbackDiagnostics, reportOperationFailure } from '#/core/reports/telemetry';
import { apiClient } from '#/core/requests/apiClient';
import { asRecord } from '#/core/values/records';
import { isoTime } from '#/core/values/times';
import { errorResponseOf, trimmedOrNull } from '../externalData';
import { feedbackUi } from '../feedbackUi';
import { buildFeedbackBody, type FeedbackInput, localExcerpt } from './feedbackRules';
import { type FeedbackReceipt, feedbackReceipts } from './receiptStore';
import { unseenReplyHashes } from './replies';
import {
  decideFeedbackCard,
  type FeedbackCard,
  type FeedbackStatusItem,
  parseStatusItems,
  statusCheckDue,
} from './statusRules';

const SEND_TIMEOUT_MS = 45_000;

/** `status` is null without a response. */
export type SendResult =
  | { ok: true; receipt: FeedbackReceipt }
  | { ok: false; code: string | null; status: number | null; message: string | null };

function bodyOf(form: FeedbackInput) {
  const info = feedbackDiagnostics({ addonSummary: addonSummaryCrumb(addonService.getActiveAddons()) });
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  return buildFeedbackBody(form, info.appVersion ?? '0.0.0', { ...info, locale });
}

/** Never rejects. If the response was lost and the form is sent again, the backend recognises it by `formId`. */
export async function sendFeedback(form: FeedbackInput, formId: string): Promise<SendResult> {
  try {
    const headers = { 'X-Kinzo-Request': formId };
    const response = await apiClient.post('/feedback', bodyOf(form), { timeout: SEND_TIMEOUT_MS, headers });
    const given = asRecord(asRecord(response.data).data);
    const [id, token] = [trimmedOrNull(given.id), trimmedOrNull(given.receipt)];
    if (!id || !token) {
      reportOperationFailure('api', 'feedback_send', { type: 'bad_answer', code: 'bad_answer' });
      return { ok: false, code: 'BAD_RESPONSE', status: response.status, message: null };
    }
    const receipt = {
      id,
      receipt: token,
      kind: form.kind,
      title: form.title.trim(),
      excerpt: localExcerpt(form.text),
      createdAt: isoTime(Date.now()),
    };
    feedbackReceipts.add(receipt);
    return { ok: true, receipt };
  } catch (failure) {
    const errorResponse = errorResponseOf(failure);
    const status = errorResponse?.status ?? null;
    if (status !== null && status >= 400 && status < 500) {
      reportOperationFailure('api', 'feedback_send', { type: 'http', code: String(status) });
    }
    const { code, error } = asRecord(errorResponse?.data);
    return { ok: false, code: trimmedOrNull(code), status, message: trimmedOrNull(error) };
  }
}

/** Returns null on failure. */
export function fetchFeedbackStatus(): Promise<FeedbackStatusItem[] | null> {
  return apiClient.post('/feedback/status', { receipts: feedbackReceipts.receipts(), caps: ['board'] }).then(
    ({ data }) => parseStatusItems(asRecord(asRecord(data).data).items),
    () => null,
  );
}

let isChecking = false;

/** Checks the status of the user's reports if that is due, and passes the result to `feedbackUi`. */
export async function runStatusCheck({
  now = Date.now(),
  appVersion,
  signedIn,
}: {
  now?: number;
  appVersion: string;
  signedIn: boolean;
}): Promise<FeedbackCard> {
  const hasReceipts = feedbackReceipts.list().length > 0;
  if (isChecking || !statusCheckDue(feedbackReceipts.lastCheck(), now, hasReceipts, signedIn)) return { kind: 'none' };
  isChecking = true;
  try {
    // Set before the request, so that the next check waits for the interval even if this one fails.
    feedbackReceipts.setLastCheck(now);
    const items = await fetchFeedbackStatus();
    const seen = feedbackReceipts.replySeen();
    if (items) feedbackReceipts.setPendingReplies(unseenReplyHashes(items, seen));
    const card = decideFeedbackCard(items ?? [], appVersion, feedbackReceipts.acks(), seen);
    feedbackUi.publishCheck(card);
    return card;
  } finally {
    isChecking = false;
  }
}
