import { randomUUID } from 'node:crypto';
import * as v from 'valibot';
import { hashToken, randomToken } from '../accounts/secrets';
import type { Clock } from '../clock';
import { httpError } from '../http/httpError';
import type { Store } from '../store/store';
import type { Screenshots } from './screenshots';

const textOf = (least: number, most: number) => v.pipe(v.string(), v.trim(), v.minLength(least), v.maxLength(most));
const Fact = v.optional(textOf(0, 254));
/** 2 MiB as Base64. */
const MAX_SCREENSHOT_LENGTH = 2_796_204;
/** Maximum size of a report with its screenshot. */
export const MAX_REPORT_BYTES = MAX_SCREENSHOT_LENGTH + 256 * 1024;
/** Limit for each confirmed account's reports, and for all others together. Beyond it, the oldest are deleted. */
const MAX_BYTES = 32 * 1024 * 1024;

export const SentReport = v.object({
  kind: v.picklist(['bug', 'idea', 'question']),
  title: textOf(3, 80),
  text: textOf(10, 2000),
  platforms: v.pipe(v.array(v.picklist(['tv', 'phone', 'pc', 'web', 'all'])), v.minLength(1), v.maxLength(4)),
  platform: Fact,
  appVersion: Fact,
  context: Fact,
  contact: Fact,
  creditName: Fact,
  errorCode: Fact,
  os: Fact,
  osVersion: Fact,
  device: Fact,
  locale: Fact,
  screen: Fact,
  sessionId: Fact,
  breadcrumbs: v.optional(v.pipe(v.array(textOf(0, 1000)), v.maxLength(20))),
  screenshot: v.optional(
    v.object({ mime: v.picklist(['image/jpeg', 'image/png', 'image/webp']), data: textOf(1, MAX_SCREENSHOT_LENGTH) }),
  ),
});

/** The developer's reply to a report. */
export const Decision = v.object({
  status: v.exactOptional(v.picklist(['new', 'seen', 'planned', 'in_progress', 'next_update', 'fixed', 'not_planned'])),
  fixedIn: v.exactOptional(v.record(v.string(), v.string())),
  ownerNote: v.exactOptional(v.string()),
  isOnBoard: v.exactOptional(v.boolean()),
});

export interface Sender {
  accountId: string | null;
  /** Whether the sender has no account, or one with an unconfirmed address. */
  isStranger: boolean;
  deviceId: string;
  /** Identifies a form that the app sends again because it missed the response. */
  formId?: string;
}

type SentReport = v.InferOutput<typeof SentReport>;

interface Report extends v.InferOutput<typeof Decision> {
  id: string;
  sent: Omit<SentReport, 'screenshot'>;
  picture?: { name: string; size: number };
  accountId: string | null;
  isStranger?: boolean;
  receiptPrint: string;
  formPrint?: string;
  createdAt: string;
  /** The last status that the sender has seen. */
  acknowledged?: string;
}

const EVERYONE = 'everyone';

/** Hash of a receipt or form ID together with the device ID, since both are valid only from their own device. */
const printOf = (receipt: string, { deviceId }: Sender) => hashToken(`${deviceId}\n${receipt}`);

/** The account to whose limit of `MAX_BYTES` a report counts. Null for strangers, who share one limit. */
const shareOf = ({ accountId, isStranger }: Report) => (isStranger ? null : accountId);

const summaryOf = ({ id, sent: { kind, title }, status, fixedIn, ownerNote, createdAt }: Report) => ({
  id,
  kind,
  title,
  status,
  fixedIn,
  ownerNote,
  createdAt,
});

export type Reports = ReturnType<typeof createReports>;

export function createReports(store: Store, clock: Clock, screenshots: Screenshots) {
  const reports = store.table<Report>('feedbackReports');
  /** Votes by report ID and account ID. */
  const votes = store.table<1 | -1>('boardVotes');

  const all = () => [...reports.of(EVERYONE).values()].reverse();

  /** Stores the screenshot as a file, since all records are in memory. */
  function splitPicture(id: string, { screenshot, ...sent }: SentReport): Pick<Report, 'sent' | 'picture'> {
    if (!screenshot) return { sent };
    const bytes = Buffer.from(screenshot.data, 'base64');
    const picture = { name: `${id}.${screenshot.mime.slice('image/'.length)}`, size: bytes.length };
    screenshots.add(picture.name, bytes);
    return { sent, picture };
  }

  function remove({ id, picture }: Report): void {
    reports.delete(EVERYONE, id);
    store.forget(id);
    if (picture) screenshots.remove(picture.name);
  }

  function makeRoomFor(added: Report): void {
    let size = 0;
    for (const report of all().filter((other) => shareOf(other) === shareOf(added))) {
      size += JSON.stringify(report.sent).length + (report.picture?.size ?? 0);
      if (size > MAX_BYTES) remove(report);
    }
  }

  // Older versions stored screenshots in the records. Moves those to files.
  for (const report of all() as (Report & { sent: SentReport })[]) {
    if (!report.sent.screenshot) continue;
    try {
      reports.set(EVERYONE, report.id, { ...report, ...splitPicture(report.id, report.sent) });
    } catch {
      // The screenshot stays in the record until the disk has space.
    }
  }

  function ownedBy(sender: Sender, receipts: string[], ids?: string[]): Report[] {
    const prints = new Set(receipts.map((receipt) => printOf(receipt, sender)));
    const isOfAccount = ({ id, accountId }: Report) =>
      accountId !== null && accountId === sender.accountId && (ids?.includes(id) ?? true);
    return all().filter((report) => prints.has(report.receiptPrint) || isOfAccount(report));
  }

  function countsOf(id: string, accountId: string | null) {
    const cast = [...votes.of(id).values()];
    const up = cast.filter((vote) => vote === 1).length;
    return { votes: up, downvotes: cast.length - up, myVote: (accountId && votes.get(id, accountId)) || 0 };
  }

  return {
    all,
    add(sent: SentReport, sender: Sender) {
      const [id, receipt] = [randomUUID(), randomToken()];
      const formPrint = sender.formId && printOf(sender.formId, sender);
      const before = all().find((report) => formPrint && report.formPrint === formPrint);
      const report: Report = {
        id,
        ...splitPicture(id, sent),
        accountId: sender.accountId,
        isStranger: sender.isStranger,
        receiptPrint: printOf(receipt, sender),
        formPrint,
        createdAt: new Date(clock.now()).toISOString(),
        status: 'new',
        // Ideas go on the board at once. Bugs and questions may be private, so the developer decides.
        isOnBoard: sent.kind === 'idea',
      };
      reports.set(EVERYONE, id, report);
      if (before) remove(before);
      makeRoomFor(report);
      return { id, receipt };
    },
    statusFor: (sender: Sender, receipts: string[]) => ownedBy(sender, receipts).map(summaryOf),
    acknowledge(sender: Sender, receipts: string[], ids: string[], acknowledged: string): void {
      for (const report of ownedBy(sender, receipts, ids))
        reports.set(EVERYONE, report.id, { ...report, acknowledged });
    },
    decide(id: string, decision: v.InferOutput<typeof Decision>): void {
      const report = reports.get(EVERYONE, id);
      if (!report) throw httpError(404, 'notFound');
      reports.set(EVERYONE, id, { ...report, ...decision });
    },

    /** Sorted by votes. Entries contain nothing about their senders. */
    board(query: string, accountId: string | null) {
      const words = query.toLowerCase().split(/\s+/);
      return all()
        .filter(({ isOnBoard, sent }) => {
          const text = `${sent.title} ${sent.text}`.toLowerCase();
          return isOnBoard && words.every((word) => text.includes(word));
        })
        .map((report) => ({
          ...summaryOf(report),
          details: report.sent.text,
          platforms: report.sent.platforms,
          ...countsOf(report.id, accountId),
        }))
        .sort((a, b) => b.votes - b.downvotes - (a.votes - a.downvotes));
    },
    /** 0 removes the vote. */
    vote(id: string, accountId: string, value: 1 | -1 | 0) {
      if (!reports.get(EVERYONE, id)?.isOnBoard) throw httpError(404, 'notFound');
      if (value === 0) votes.delete(id, accountId);
      else votes.set(id, accountId, value);
      return countsOf(id, accountId);
    },

    forget(accountId: string): void {
      for (const report of all()) {
        votes.delete(report.id, accountId);
        if (report.accountId === accountId) remove(report);
      }
    },
  };
}
