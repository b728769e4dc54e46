import { createListeners, type ListenerSet, type Unsubscribe } from '#/platform/subscription';
import type { PartySource } from '#/sources/partySource';
import type { PartyMedia, PartyServerEvents, WatchPartyRoom } from './partyProtocol';
import type { StartGate } from './rules/startGate';

export type Heard<Event extends keyof PartyServerEvents> = Parameters<PartyServerEvents[Event]>[0];

export interface JoinedRoom extends Omit<WatchPartyRoom, 'source'> {
  source: PartySource | null;
  /** After a lost connection. */
  rejoin?: boolean;
}

/** "refused": nobody was asked, since the user may not decide it. */
export type SeatChoice = 'goOnHere' | 'stay' | 'refused';

/** What the party service tells the rest of the app. */
interface PartyNotices {
  ROOM_JOINED: JoinedRoom;
  ROOM_LEFT: { wasHost: boolean };
  /** To go on here would take the account out of another party, or end it. Whoever hears it asks the user. */
  SEAT_TAKEN: { answer(choice: SeatChoice): void };
  /** The backend has answered a request to join, by letting the user in or not. `SEAT_TAKEN` comes in its place. */
  JOIN_ANSWERED: { code: string };
  /** The room whose host has still to let the user in. Null once that is settled. */
  KNOCKING: { code: string | null };
  /** `goesOn`: only this device is out of it. */
  ROOM_CLOSED: { reason: string | undefined; goesOn: boolean };
  KICKED: undefined;
  PARTICIPANT_JOINED: Heard<'room:participant_joined'>;
  PARTICIPANT_LEFT: Heard<'room:participant_left'>;
  CHAT_MESSAGE: Heard<'room:chat'>;
  REACTION: Heard<'room:reaction'>;
  READY_STATE: Heard<'room:ready_state'>;
  PRESENT_STATE: Heard<'room:present_state'>;
  SETTINGS_CHANGED: Heard<'room:settings'>;
  HOST_DISCONNECTED: Heard<'room:host_disconnected'>;
  HOST_RECONNECTED: undefined;
  CONNECTION_STATE: { lost: boolean };
  SYNC: Heard<'room:sync'>;
  PLAY: Heard<'room:play'>;
  PAUSE: Heard<'room:pause'>;
  SEEK: Heard<'room:seek'>;
  MEDIA_CHANGE: { media?: PartyMedia; source: PartySource | null };
  SOURCE_UPDATE: PartySource;
  STALL_STATE: Heard<'room:stall_state'>;
  GATE: StartGate;
  /** A time for the start is set. `GATE` comes just before it, and says which. */
  START_AT: undefined;
  JOIN_REQUEST: Heard<'room:join_request'>;
  JOIN_APPROVED: Heard<'room:join_approved'>;
  JOIN_DENIED: { reason?: string };
  FRIEND_ONLINE: Heard<'friend:online'>;
  FRIEND_OFFLINE: Heard<'friend:offline'>;
  FRIEND_PRESENCE: Heard<'friend:presence'>;
  FRIEND_ACTIVITY: Heard<'friend:activity_update'>;
  FRIEND_PARTY_STARTED: Heard<'friend:party_started'>;
  FRIEND_PARTY_ENDED: Heard<'friend:party_ended'>;
  FRIEND_REQUEST: Heard<'friend:request_received'>;
  FRIEND_ACCEPTED: Heard<'friend:request_accepted'>;
  FRIENDS_CHANGED: undefined;
  PARTY_INVITE: Heard<'friend:invite_received'>;
  PARTY_INVITE_REVOKED: Heard<'friend:invite_revoked'>;
}

export type PartyEvents = ReturnType<typeof createPartyEvents>;

export function createPartyEvents() {
  const listeners = new Map<keyof PartyNotices, ListenerSet<[never]>>();
  return {
    on<Name extends keyof PartyNotices>(name: Name, listener: (notice: PartyNotices[Name]) => void): Unsubscribe {
      const named = listeners.get(name) ?? createListeners('WatchParty');
      listeners.set(name, named);
      return named.add(listener);
    },
    emit<Name extends keyof PartyNotices>(name: Name, notice: PartyNotices[Name]): void {
      listeners.get(name)?.emit(notice as never);
    },
  };
}

export function wpLog(tag: string, data?: object): void {
  console.log(`[WP] ${tag}`, data ? JSON.stringify(data) : '');
}
