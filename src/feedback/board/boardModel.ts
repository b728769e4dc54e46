import { parseNumber } from '#/core/values/numbers';
import { asRecord, type Fields, isRecord, recordsIn, textOrNull, textsIn } from '#/core/values/records';
import { isoTime, parseTime } from '#/core/values/times';
import { dateText } from '#/i18n/localNames';
import { message, t } from '#/i18n/messages';
import { trimmedOrNull } from '../externalData';
import { FEEDBACK_PLATFORM } from '../reports/feedbackRules';

export type Vote = 1 | -1 | 0;

export interface VoteResponse {
  votes: number;
  downvotes: number;
  myVote: Vote;
}

export interface BoardItem extends VoteResponse {
  id: string;
  title: string;
  details: string;
  kind: string;
  status: string;
  platforms: string[];
  /** Version that contains the fix, by platform. */
  fixedIn: Fields | null;
  ownerNote: string | null;
  createdAt: string;
}

const BOARD_GROUPS = [
  { id: 'new', label: () => t('New'), statuses: ['new', 'seen'] },
  { id: 'planned', label: () => t('Planned'), statuses: ['planned'] },
  { id: 'working', label: () => t('Working on it'), statuses: ['in_progress'] },
  { id: 'next', label: () => t('Fixed in next update'), statuses: ['next_update'] },
  { id: 'shipped', label: () => t('Shipped'), statuses: ['fixed'] },
];

const PLATFORM_LABELS = Object.entries({
  tv: message('TV'),
  phone: message('Phone'),
  pc: message('Desktop'),
  web: message('Web'),
});

export function boardPath(query: string): string {
  const term = query.trim().toWellFormed();
  return `/board?tab=all${term && `&q=${encodeURIComponent(term)}`}`;
}

export const isVote = (value: unknown): value is Vote => value === 1 || value === -1 || value === 0;

function countsOf({ votes, downvotes, myVote, voted }: Fields, defaultVote: Vote): VoteResponse {
  const count = (value: unknown) => Math.max(0, Math.floor(parseNumber(value) ?? 0));
  const legacyVote = typeof voted === 'boolean' ? (Number(voted) as Vote) : defaultVote;
  return { votes: count(votes), downvotes: count(downvotes), myVote: isVote(myVote) ? myVote : legacyVote };
}

/**
 * Returns null if the response contains no list. `remembered` are the votes stored on this device, for entries that
 * don't state the user's vote.
 */
export function parseBoardItems(
  response: unknown,
  remembered: ReadonlyMap<string, Vote> = new Map(),
): BoardItem[] | null {
  const { items, data } = asRecord(response);
  const list = [response, items, data, asRecord(data).items].find(Array.isArray);
  if (!list) return null;
  return recordsIn(list).flatMap((entry) => {
    const id = textOrNull(entry.id);
    if (!id) return [];
    return {
      id,
      title: trimmedOrNull(entry.title) ?? trimmedOrNull(entry.excerpt) ?? '',
      details: trimmedOrNull(entry.details) ?? '',
      kind: textOrNull(entry.kind) ?? 'idea',
      status: textOrNull(entry.status) ?? 'new',
      platforms: textsIn(entry.platforms),
      fixedIn: isRecord(entry.fixedIn) ? entry.fixedIn : null,
      ownerNote: trimmedOrNull(entry.ownerNote),
      createdAt: textOrNull(entry.createdAt) ?? '',
      ...countsOf(entry, remembered.get(id) ?? 0),
    };
  });
}

export function parseVoteResponse(response: unknown): VoteResponse | null {
  const payload = asRecord(asRecord(response).data ?? response);
  return typeof payload.votes === 'number' ? countsOf(payload, 0) : null;
}

/** Pressing the current vote again removes it. */
export const nextVote = (current: Vote, pressed: 1 | -1): Vote => (current === pressed ? 0 : pressed);

/** Returns the counts as they will be after the vote. */
export function applyVote({ votes, downvotes, myVote }: VoteResponse, value: Vote): VoteResponse {
  const moved = (count: number, side: Vote) =>
    myVote === value ? count : Math.max(0, count - Number(myVote === side)) + Number(value === side);
  return { votes: moved(votes, 1), downvotes: moved(downvotes, -1), myVote: value };
}

export function groupBoard(items: readonly BoardItem[]) {
  return BOARD_GROUPS.map(({ id, label, statuses }) => ({
    id,
    label: label(),
    items: items.filter(({ status }) => statuses.includes(status)),
  })).filter((group) => group.items.length > 0);
}

export function boardStatusLabel({ status, fixedIn }: BoardItem): string {
  const v = trimmedOrNull(fixedIn?.[FEEDBACK_PLATFORM]);
  if (status === 'fixed' && v) return t('Shipped in {v}', { v });
  if (status === 'not_planned') return t('Not planned');
  return BOARD_GROUPS.find(({ statuses }) => statuses.includes(status))?.label() ?? t('New');
}

export function boardDate(text: string): string {
  const at = parseTime(text);
  return at === undefined ? '' : dateText(isoTime(at).slice(0, 10));
}

export const fixedInLine = (fixedIn: Fields | null) =>
  PLATFORM_LABELS.flatMap(([key, label]) =>
    trimmedOrNull(fixedIn?.[key]) ? `${t(label)} ${fixedIn?.[key]}` : [],
  ).join(', ');

export const platformsLine = (platforms: readonly string[]) =>
  PLATFORM_LABELS.flatMap(([key, label]) => (platforms.includes(key) ? t(label) : [])).join(', ');
