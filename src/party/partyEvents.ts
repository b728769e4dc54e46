import { createListeners, type ListenerSet, type Unsubscribe } from '#/platform/subscription';
import type { PartySource } from '#/sources/partySource';
import type { PartyMedia, PartyServerEvents, WatchPartyRoom } from './partyProtocol';
import type { StartGate } from './rules/startGate';

export type EventPayload<Event extends keyof PartyServerEvents> = Parameters<PartyServerEvents[Event]>[0];

export interface JoinedRoom extends Omit<WatchPartyRoom, 'source'> {
  source: PartySource | null;
  /** Whether this device was already in the room and has only reconnected. */
  rejoin?: boolean;
}

/** Whether the account leaves its other party. "refused": a kid's profile can't decide, so the user isn't asked. */
export type SeatChoice = 'continueHere' | 'stay' | 'refused';

interface PartyEventMap {
  ROOM_JOINED: JoinedRoom;
  ROOM_LEFT: { wasHost: boolean };
  /** The account is in another party, which it would have to leave or end. The listener asks the user. */
  SEAT_TAKEN: { respond(choice: SeatChoice): void };
  /**
   * The backend has responded to a request to join. If the account is in another party, `SEAT_TAKEN` is emitted
   * instead.
   */
  JOIN_RESPONSE: { code: string };
  /** Code of the room whose host must approve the user, or null once the request has ended. */
  JOIN_PENDING: { code: string | null };
  /** `goesOn`: the party continues without this device. */
  ROOM_CLOSED: { reason: string | undefined; goesOn: boolean };
  KICKED: undefined;
  PARTICIPANT_JOINED: EventPayload<'room:participant_joined'>;
  PARTICIPANT_LEFT: EventPayload<'room:participant_left'>;
  CHAT_MESSAGE: EventPayload<'room:chat'>;
  REACTION: EventPayload<'room:reaction'>;
  READY_STATE: EventPayload<'room:ready_state'>;
  PRESENT_STATE: EventPayload<'room:present_state'>;
  SETTINGS_CHANGED: EventPayload<'room:settings'>;
  HOST_DISCONNECTED: EventPayload<'room:host_disconnected'>;
  HOST_RECONNECTED: undefined;
  CONNECTION_STATE: { lost: boolean };
  SYNC: EventPayload<'room:sync'>;
  PLAY: EventPayload<'room:play'>;
  PAUSE: EventPayload<'room:pause'>;
  SEEK: EventPayload<'room:seek'>;
  MEDIA_CHANGE: { media?: PartyMedia; source: PartySource | null };
  SOURCE_UPDATE: PartySource;
  STALL_STATE: EventPayload<'room:stall_state'>;
  GATE: StartGate;
  /** A start time is set. It is in the `GATE` event that precedes this one. */
  START_AT: undefined;
  JOIN_REQUEST: EventPayload<'room:join_request'>;
  JOIN_APPROVED: EventPayload<'room:join_approved'>;
  JOIN_DENIED: { reason?: string };
  FRIEND_ONLINE: EventPayload<'friend:online'>;
  FRIEND_OFFLINE: EventPayload<'friend:offline'>;
  FRIEND_PRESENCE: EventPayload<'friend:presence'>;
  FRIEND_ACTIVITY: EventPayload<'friend:activity_update'>;
  FRIEND_PARTY_STARTED: EventPayload<'friend:party_started'>;
  FRIEND_PARTY_ENDED: EventPayload<'friend:party_ended'>;
  FRIEND_REQUEST: EventPayload<'friend:request_received'>;
  FRIEND_ACCEPTED: EventPayload<'friend:request_accepted'>;
  FRIENDS_CHANGED: undefined;
  PARTY_INVITE: EventPayload<'friend:invite_received'>;
  PARTY_INVITE_REVOKED: EventPayload<'friend:invite_revoked'>;
}

export type PartyEvents = ReturnType<typeof createPartyEvents>;

export function createPartyEvents() {
  const listeners = new Map<keyof PartyEventMap, ListenerSet<[never]>>();
  return {
    on<Name extends keyof PartyEventMap>(name: Name, listener: (payload: PartyEventMap[Name]) => void): Unsubscribe {
      const named = listeners.get(name) ?? createListeners('WatchParty');
      listeners.set(name, named);
      return named.add(listener);
    },
    emit<Name extends keyof PartyEventMap>(name: Name, payload: PartyEventMap[Name]): void {
      listeners.get(name)?.emit(payload as never);
    },
  };
}

export function wpLog(tag: string, data?: object): void {
  console.log(`[WP] ${tag}`, data ? JSON.stringify(data) : '');
}
