import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import type { ReplyHashes } from './replies';

const KEY_RECEIPTS = 'feedback_receipts_v1';
const KEY_ACKS = 'feedback_acks_v1';
/** Despite its name, a time in milliseconds. */
const KEY_LAST_CHECK = 'feedback_last_status_check_day';
const KEY_REPLY_SEEN = 'feedback_reply_seen_v1';
const KEY_REPLY_PENDING = 'feedback_reply_pending_v1';
const RECEIPTS_MAX = 50;
const PRUNED_ABOVE = 100;

export interface FeedbackReceipt {
  id: string;
  /** Token from the backend, with which the device requests the report's status. */
  receipt: string;
  kind: string;
  title: string;
  excerpt: string;
  createdAt: string;
}

function isReceipt(value: unknown): value is FeedbackReceipt {
  const { id, receipt, kind, createdAt } = asRecord(value);
  return (
    [id, receipt, kind, createdAt].every((field) => typeof field === 'string') && /^[\w-]{43}$/.test(String(receipt))
  );
}

/** Stores the reports sent from this device. Independent of accounts, so signing in or out changes nothing. */
function createReceiptStore(device: KeyValueStorage) {
  function list(): FeedbackReceipt[] {
    const stored = device.getJSON(KEY_RECEIPTS);
    return Array.isArray(stored) ? stored.filter(isReceipt).slice(0, RECEIPTS_MAX) : [];
  }

  function readMap(key: string): Record<string, string> {
    const entries = Object.entries(asRecord(device.getJSON(key)));
    return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
  }

  /** Adds entries to a stored map. A large map keeps only the new entries and those for the device's own reports. */
  function merge(key: string, added: Record<string, string>): void {
    if (Object.keys(added).length === 0) return;
    const entries = Object.entries({ ...readMap(key), ...added });
    const needed = new Set([...Object.keys(added), ...list().map(({ id }) => id)]);
    device.setJSON(
      key,
      Object.fromEntries(entries.length > PRUNED_ABOVE ? entries.filter(([id]) => needed.has(id)) : entries),
    );
  }

  return {
    list,
    add(receipt: FeedbackReceipt): void {
      if (!isReceipt(receipt)) return;
      device.setJSON(KEY_RECEIPTS, [receipt, ...list().filter(({ id }) => id !== receipt.id)].slice(0, RECEIPTS_MAX));
    },
    receipts: () => list().map(({ receipt }) => receipt),
    receiptFor: (id: string) => list().find((entry) => entry.id === id)?.receipt,
    acks: () => readMap(KEY_ACKS),
    ack: (ids: readonly string[], status: string) => merge(KEY_ACKS, Object.fromEntries(ids.map((id) => [id, status]))),
    replySeen: () => readMap(KEY_REPLY_SEEN),
    markRepliesSeen: (replies: ReplyHashes) => merge(KEY_REPLY_SEEN, replies),
    pendingReplies: () => readMap(KEY_REPLY_PENDING),
    setPendingReplies: (replies: ReplyHashes) => device.setJSON(KEY_REPLY_PENDING, replies),
    lastCheck: () => device.getItem(KEY_LAST_CHECK),
    setLastCheck: (time: number) => device.setItem(KEY_LAST_CHECK, String(time)),
  };
}

export const feedbackReceipts = createReceiptStore(storage);
