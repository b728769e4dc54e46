import { addonService } from '#/addons/addonService';
import { addonSummaryCrumb } from '#/addons/streams/streamAvailability';
import { feedbackDiagnostics, reportOperationFailure } from '#/core/reports/telemetry';
import { apiClient } from '#/core/requests/apiClient';
import { asRecord } from '#/core/values/records';
import { isoTime } from '#/core/values/times';
import { feedbackUi } from '../feedbackUi';
import { refusalOf, trimmedOrNull } from '../outsideData';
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

/** Without a status no answer came. */
export type SendResult =
  | { ok: true; receipt: FeedbackReceipt }
  | { ok: false; code: string | null; status: number | null; message: string | null };

function bodyOf(form: FeedbackInput) {
  const facts = feedbackDiagnostics({ addonSummary: addonSummaryCrumb(addonService.getActiveAddons()) });
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  return buildFeedbackBody(form, facts.appVersion ?? '0.0.0', { ...facts, locale });
}

/** Never fails. By its id the backend knows a form that has arrived before, when the answer was lost. */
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
    const refusal = refusalOf(failure);
    const status = refusal?.status ?? null;
    if (status !== null && status >= 400 && status < 500) {
      reportOperationFailure('api', 'feedback_send', { type: 'http', code: String(status) });
    }
    const { code, error } = asRecord(refusal?.data);
    return { ok: false, code: trimmedOrNull(code), status, message: trimmedOrNull(error) };
  }
}

/** Null when the backend gave no list. */
export function fetchFeedbackStatus(): Promise<FeedbackStatusItem[] | null> {
  return apiClient.post('/feedback/status', { receipts: feedbackReceipts.receipts(), caps: ['board'] }).then(
    ({ data }) => parseStatusItems(asRecord(asRecord(data).data).items),
    () => null,
  );
}

let isChecking = false;

/** Asks for news about the user's reports, when that is due, and hands it to the overlays and the badge. */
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
    // Before the request: one that fails waits out the interval too.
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
