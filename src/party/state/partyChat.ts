import { numberOrNull } from '#/core/values/records';
import { t } from '#/i18n/messages';
import type { RoomEvent, WireChatMessage } from '../partyProtocol';

export const MAX_MESSAGE_LENGTH = 500;
const MAX_CHAT_MESSAGES = 100;
export const LOCAL_ID_PREFIX = 'local-';

export interface PartyChatMessage {
  id: string;
  userId: string;
  username: string;
  text: string;
  /** ISO 8601. */
  timestamp: string;
  kind: 'chat' | 'system' | 'reaction';
}

const EVENT_TEXTS: Record<RoomEvent, (username: string) => string> = {
  joined: (username) => t('{username} joined', { username }),
  left: (username) => t('{username} left', { username }),
  unsent: () => t('Your last message was not sent. Wait a moment.'),
};

export function normalizeChat(message: WireChatMessage, now: number): PartyChatMessage {
  const { userId, username, text, kind, event } = message;
  const ts = numberOrNull(message.ts);
  return {
    id: message.id ?? `${userId ?? 'u'}-${ts ?? (Date.parse(message.timestamp ?? '') || now)}`,
    userId,
    username,
    text: event && Object.hasOwn(EVENT_TEXTS, event) ? EVENT_TEXTS[event](username) : text,
    timestamp: message.timestamp ?? new Date(ts ?? now).toISOString(),
    kind: kind === 'system' || kind === 'reaction' ? kind : 'chat',
  };
}

export const withMessage = (messages: PartyChatMessage[], message: PartyChatMessage): PartyChatMessage[] =>
  [...messages, message].slice(-MAX_CHAT_MESSAGES);

/** Replaces the local copy of the user's own message with the backend's. */
export function withServerMessage(
  messages: PartyChatMessage[],
  arrival: PartyChatMessage,
  myUserId: string | undefined,
) {
  const isOwn = arrival.kind === 'chat' && arrival.userId === myUserId;
  const echo = messages.findIndex(({ id, text }) => isOwn && id.startsWith(LOCAL_ID_PREFIX) && text === arrival.text);
  return echo < 0 ? withMessage(messages, arrival) : messages.with(echo, arrival);
}

/**
 * Needs the ids of all read messages, not just the last one, which may be missing from `messages`: the backend gives
 * the user's own messages new ids, and its history after a lost connection contains no reactions.
 */
export const unreadCount = (messages: PartyChatMessage[], readIds: ReadonlySet<string>, myUserId: string | undefined) =>
  messages.filter(({ id, userId }) => userId !== myUserId && !readIds.has(id)).length;
