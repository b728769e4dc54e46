import { t } from '#/i18n/messages';
import type { PartySource } from '#/sources/partySource';
import { DEFAULT_PARTY_SETTINGS } from '../partyDefaults';
import type { EventPayload, JoinedRoom } from '../partyEvents';
import type { PartyMedia, PartyMember, PartyPlaybackState, PartySettings } from '../partyProtocol';
import { isFilmOver } from '../rules/partyExit';
import { asArray, OPEN_GATE, type StartGate } from '../rules/startGate';
import { normalizeChat, type PartyChatMessage } from './partyChat';

export type PartyReaction = EventPayload<'room:reaction'> & { id: string };
export type PartyJoinRequest = EventPayload<'room:join_request'>;

/** "film" is only the party's film. Another film counts as "elsewhere". */
export type PartyScreen = 'lobby' | 'film' | 'elsewhere';

export interface PartyEndedNotice {
  title: string;
  message: string;
  /** Where the user was when the party ended. */
  screen: PartyScreen;
}

export interface RoomState {
  isInParty: boolean;
  isHost: boolean;
  hostConnected: boolean;
  /** Whether this device has lost its connection to the party. */
  connectionLost: boolean;
  roomCode: string | null;
  participants: PartyMember[];
  /** Oldest first. */
  chatMessages: PartyChatMessage[];
  /** Unsent text, shared by all chat views. */
  chatDraft: string;
  /** Ids of the read messages, shared by all chat views. */
  readIds: ReadonlySet<string>;
  media: PartyMedia | null;
  screen: PartyScreen;
  hostSource: PartySource | null;
  matchKey: string | null;
  settings: PartySettings;
  readyUserIds: string[];
  reactions: PartyReaction[];
  pendingJoinRequests: PartyJoinRequest[];
  /** The host's last decision on a request to join. */
  joinDecision: (PartyJoinRequest & { approve: boolean }) | null;
  gate: StartGate;
  /** The host has left the film while the others are loading, and must start it again from the lobby. */
  hasLeftStart: boolean;
  /** Current position of the running film, for a member in the lobby. */
  joinedInProgressAt: number | null;
  /** Notice that the last party has ended, kept until the user joins the next one. */
  partyEndedNotice: PartyEndedNotice | null;
}

export const NO_ROOM: RoomState = {
  isInParty: false,
  isHost: false,
  hostConnected: true,
  connectionLost: false,
  roomCode: null,
  participants: [],
  chatMessages: [],
  chatDraft: '',
  readIds: new Set(),
  media: null,
  screen: 'elsewhere',
  hostSource: null,
  matchKey: null,
  settings: DEFAULT_PARTY_SETTINGS,
  readyUserIds: [],
  reactions: [],
  pendingJoinRequests: [],
  joinDecision: null,
  gate: OPEN_GATE,
  hasLeftStart: false,
  joinedInProgressAt: null,
  partyEndedNotice: null,
};

export function withSettings(settings: PartySettings, changed: Partial<PartySettings> | undefined): PartySettings {
  const next = { ...settings, ...changed };
  return { ...next, pauseMode: next.pauseMode === 'host' ? 'host' : 'everyone' };
}

/**
 * Position at which the film can be joined. Null before its start and after its end. While the host is offline, the
 * film is assumed to keep playing.
 */
export function joinablePosition(state: PartyPlaybackState | null, source: PartySource | null, serverNow: number) {
  if (typeof state?.position !== 'number' || (state.paused !== false && state.position <= 0)) return null;
  const position = state.position + (state.paused ? 0 : Math.max(0, serverNow - state.ts) / 1000);
  return isFilmOver(position, source?.durationSec) ? null : position;
}

/** The room's state after joining, which puts the user in the lobby, or after reconnecting, which doesn't. */
export function stateAfterJoin({ gate }: RoomState, room: JoinedRoom, serverNow: number): Partial<RoomState> {
  const joinedInProgressAt = joinablePosition(room.state, room.source, serverNow);
  return {
    ...(!room.rejoin && { ...NO_ROOM, gate, screen: 'lobby' as const, joinedInProgressAt }),
    isInParty: true,
    isHost: room.isHost,
    hostConnected: true,
    roomCode: room.roomCode,
    participants: asArray(room.participants),
    media: room.media ?? null,
    settings: withSettings(DEFAULT_PARTY_SETTINGS, room.settings),
    readyUserIds: asArray(room.readyUserIds),
    // The backend sends the pending requests to the host again.
    pendingJoinRequests: [],
    chatMessages: asArray(room.chatHistory).map((message) => normalizeChat(message, serverNow)),
  };
}

export function withReady(readyUserIds: string[], userId: string, ready: boolean): string[] {
  const others = readyUserIds.filter((id) => id !== userId);
  return ready ? [...others, userId] : others;
}

export const withUser = <User extends { userId: string }>(users: User[], user: User): User[] =>
  users.some(({ userId }) => userId === user.userId) ? users : [...users, user];

export const withoutUser = <User extends { userId: string }>(users: User[], id: string): User[] =>
  users.filter(({ userId }) => userId !== id);

export function endedNotice(reason: string | undefined, goesOn: boolean): Omit<PartyEndedNotice, 'screen'> {
  const text = reason?.trim() || t('The host ended the watch party.');
  return {
    title: goesOn ? t('You left the watch party') : t('Watch party ended'),
    message: t('{value} Your place in what you were watching is saved.', {
      value: /[.!?]$/.test(text) ? text : `${text}.`,
    }),
  };
}
