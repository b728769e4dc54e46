import { isFresh } from '#/core/caching';
import { asRecord, recordsIn, textOrNull, textsIn } from '#/core/values/records';
import { message, t } from '#/i18n/messages';
import { trimmedOrNull } from '../externalData';
import { compareVersions } from '../versions';
import { FEEDBACK_PLATFORM, kindLabel } from './feedbackRules';
import { type ReplyHashes, unseenReplyHashes } from './replies';

export const STATUS_CHECK_INTERVAL_MS = 21_600_000;

export interface FeedbackStatusItem {
  id: string;
  status?: string;
  /** Version that contains the fix, by platform. */
  fixedIn?: Record<string, unknown>;
  ownerNote?: string | null;
  title?: string;
  excerpt?: string;
  tags?: string[];
  kind?: string;
  createdAt?: string;
}

export type FeedbackCard = { kind: 'none' } | { kind: 'fixed' | 'not_planned' | 'reply'; items: FeedbackStatusItem[] };

export function parseStatusItems(list: unknown): FeedbackStatusItem[] | null {
  if (!Array.isArray(list)) return null;
  const text = (value: unknown) => textOrNull(value) ?? '';
  return recordsIn(list)
    .map((entry) => ({
      id: text(entry.id),
      status: text(entry.status),
      fixedIn: asRecord(entry.fixedIn),
      ownerNote: trimmedOrNull(entry.ownerNote),
      title: text(entry.title),
      excerpt: text(entry.excerpt),
      tags: textsIn(entry.tags),
      kind: text(entry.kind),
      createdAt: text(entry.createdAt),
    }))
    .filter(({ id }) => id);
}

const TAG_LABELS = new Map([
  ['playback', message("Won't play")],
  ['subtitles', message('Subtitles')],
  ['performance', message('Slow or stutter')],
  ['sync', message('Sync / trackers')],
  ['addons', message('Addons')],
  ['other', message('Something else')],
]);

export function itemTitle({ title, excerpt, tags = [], kind }: FeedbackStatusItem): string {
  const tagLine = tags
    .flatMap((tag) => TAG_LABELS.get(tag) ?? [])
    .map((label) => t(label))
    .join(', ');
  return trimmedOrNull(title) || trimmedOrNull(excerpt)?.slice(0, 80) || tagLine || kindLabel(kind) || t('Your report');
}

const fixedVersion = (item: FeedbackStatusItem) => trimmedOrNull(item.fixedIn?.[FEEDBACK_PLATFORM]);

export function statusLabel(item: FeedbackStatusItem): string {
  const v = fixedVersion(item);
  switch (item.status) {
    case 'seen':
      return t('Seen');
    case 'planned':
      return t('Planned');
    case 'in_progress':
      return t('Working on it');
    case 'next_update':
      return t('Fixed in next update');
    case 'fixed':
      return v ? t('Fixed in {v}', { v }) : t('Fixed');
    case 'not_planned':
      return t('Not planned');
    default:
      return t('Received');
  }
}

/** A fix in a later version isn't announced until the user has installed that version. */
const isFixedForThisVersion = (item: FeedbackStatusItem, appVersion: string) =>
  item.status === 'fixed' && compareVersions(fixedVersion(item), appVersion) !== 1;

/** Chooses the news to show: first fixed reports, then those not planned, then a reply. Each is shown only once. */
export function decideFeedbackCard(
  items: readonly FeedbackStatusItem[],
  appVersion: string,
  acks: Record<string, string>,
  seen: ReplyHashes,
): FeedbackCard {
  const fixed = items.filter((item) => isFixedForThisVersion(item, appVersion) && acks[item.id] !== 'fixed');
  if (fixed.length > 0) return { kind: 'fixed', items: fixed };
  const notPlanned = items.filter((item) => item.status === 'not_planned' && acks[item.id] !== 'not_planned');
  if (notPlanned.length > 0) return { kind: 'not_planned', items: notPlanned };
  const unseen = unseenReplyHashes(items, seen);
  const withReply = items.find(({ id }) => Object.hasOwn(unseen, id));
  return withReply ? { kind: 'reply', items: [withReply] } : { kind: 'none' };
}

export function cardText(card: FeedbackCard): { title: string; body: string | null } | null {
  if (card.kind === 'none' || !card.items[0]) return null;
  const about = itemTitle(card.items[0]).slice(0, 40);
  const body = trimmedOrNull(card.items[0].ownerNote);
  const length = String(card.items.length);
  if (card.kind === 'reply') return { title: t('Reply to your report about "{about}"', { about }), body };
  if (card.kind === 'fixed') {
    return card.items.length > 1
      ? { title: t('{length} of your reports are fixed', { length }), body: t('Thanks for telling us!') }
      : { title: t('Your report about "{about}" is fixed in this version. Thanks!', { about }), body };
  }
  return card.items.length > 1
    ? { title: t('Update on {length} of your reports: not planned for now', { length }), body: null }
    : { title: t('Update on your report about "{about}": not planned for now', { about }), body };
}

export function statusCheckDue(lastCheck: string | null, now: number, hasReceipts: boolean, signedIn: boolean) {
  if (!hasReceipts && !signedIn) return false;
  if (!/^\d+$/.test(lastCheck ?? '')) return true;
  return !isFresh(Number(lastCheck), STATUS_CHECK_INTERVAL_MS, now);
}
