import { randomBytes } from 'node:crypto';
import type {
  PartyMedia,
  PartyMember,
  RoomJoinResponse,
  RoomRefusal,
  WatchPartyRoom,
} from '../../src/party/partyProtocol';
import { type ErrorKey, errorFields } from '../http/httpError';
import type { Message, NewRoom } from './partyMessages';
import type { Connection, Emit, TimerClock, UserDirectory } from './partyTypes';
import { createRoomAdmission } from './roomAdmission';
import { createRoomChat } from './roomChat';
import { createRoomFilm } from './roomFilm';
import { createRoomPlayback } from './roomPlayback';

export const MAX_MEMBERS = 10;
/** How long a disconnected guest keeps the seat. Devices try to reconnect at least every 20 s. */
const GRACE_MS = 60_000;
/** How long a room waits for a disconnected host, whose computer may go to sleep while the others take a break. */
const HOST_GRACE_MS = 10 * GRACE_MS;

interface Member extends PartyMember {
  /** Null while the member is disconnected. */
  connection: Connection | null;
  /** The session of the device that has the seat. */
  sessionId: string;
  cancelGrace?: () => void;
  ready: boolean;
  present: boolean;
}

interface RoomServices {
  clock: TimerClock;
  users: UserDirectory;
  onClosed(): void;
}

export type Room = ReturnType<typeof createRoom>;

/** The payload of `room:closed`. `goesOn` is true if the room continues without this device. */
export function roomClosedPayload(code: string, key: ErrorKey, goesOn: boolean) {
  const { error: reason, messageKey } = errorFields(key);
  return { code, reason, messageKey, goesOn };
}

/** A watch party. Keeps the seats of disconnected members for a while, and closes when its host leaves. */
export function createRoom(code: string, hostId: string, wanted: NewRoom, { clock, users, onClosed }: RoomServices) {
  const { settings } = wanted;
  const matchKey = randomBytes(16).toString('hex');
  const members = new Map<string, Member>();

  const to =
    (hears?: (userId: string) => boolean): Emit =>
    (event, ...payload) => {
      for (const { userId, connection } of members.values()) {
        if (!hears || hears(userId)) connection?.emit(event, ...payload);
      }
    };
  const emitToHost = to((id) => id === hostId);
  const emitToGuests = to((id) => id !== hostId);
  const isThere = ({ connection, present }: Member) => connection !== null && present;
  const presentIds = () => [...members.values()].filter(isThere).map(({ userId }) => userId);
  const playback = createRoomPlayback(clock, { hostId, presentIds, to });
  const film = createRoomFilm(wanted, { clock, playback, emitToGuests });
  const chat = createRoomChat({ clock, users, to });
  const admission = createRoomAdmission(code, hostId, { clock, users, emitToHost });
  let stopWaitingForHost = () => {};
  waitForHost('theHostNeverArrived', GRACE_MS);
  const publicMember = (member: Member) => {
    const { userId, username, isHost, avatar } = member;
    return { userId, username, isHost, avatar, present: isThere(member) };
  };

  function snapshot(userId: string): WatchPartyRoom {
    return {
      roomCode: code,
      isHost: userId === hostId,
      matchKey,
      settings,
      serverTs: clock.now(),
      ...film.snapshot(),
      participants: [...members.values()].map(publicMember),
      readyUserIds: [...members.values()].filter(({ ready }) => ready).map((member) => member.userId),
      chatHistory: chat.historyFor(userId),
      ...playback.snapshot(),
    };
  }

  /** Without its host, a room stays open for ten minutes if another member has a seat, and otherwise for one minute. */
  function waitForHost(reason: ErrorKey, leftMs: number): void {
    stopWaitingForHost = clock.after(GRACE_MS, () => {
      if (leftMs <= GRACE_MS || members.size === 1) return close(reason);
      playback.goOnWithoutHost();
      waitForHost(reason, leftMs - GRACE_MS);
    });
  }

  /** Why a user may not join. The reason doesn't reveal a block. */
  function objectionTo(userId: string): RoomRefusal | undefined {
    if (userId === hostId || members.has(userId)) return undefined;
    if (settings.friendsOnly && !users.friendsOf(hostId).includes(userId)) return errorFields('thisPartyIsFriendsOnly');
    if ([hostId, ...members.keys()].some((id) => users.isBlocked(id, userId))) {
      return { error: { code: 'NOT_ALLOWED' } };
    }
    return members.size + Number(!members.has(hostId)) >= MAX_MEMBERS ? errorFields('roomIsFull') : undefined;
  }

  /** Updates a member, and emits the member's presence if it changes. The room doesn't wait for absent guests. */
  function move(member: Member, change: Partial<Pick<Member, 'connection' | 'sessionId' | 'present'>>): void {
    const { userId } = member;
    const wasThere = isThere(member);
    Object.assign(member, change);
    const present = isThere(member);
    if (present !== wasThere) to()('room:present_state', { userId, present });
    if (present) playback.waitFor(userId);
    else playback.stopWaitingFor(userId);
  }

  function seat(connection: Connection): void {
    const { userId, sessionId } = connection;
    const returning = members.get(userId);
    if (userId === hostId) stopWaitingForHost();
    if (returning) {
      returning.cancelGrace?.();
      if (returning.connection !== connection) {
        returning.connection?.emit('room:closed', roomClosedPayload(code, 'youJoinedThisPartyOnAnother', true));
      }
      if (returning.isHost) emitToGuests('room:host_reconnected');
      // Assumes that the user is in the lobby or the player. If not, the device sends `room:present` right after this.
      move(returning, { connection, sessionId, present: true });
      return;
    }
    const member: Member = {
      userId,
      ...users.describe(userId),
      isHost: userId === hostId,
      connection,
      sessionId,
      ready: false,
      present: true,
    };
    to()('room:participant_joined', publicMember(member));
    if (!member.isHost) chat.announce(member, 'joined');
    members.set(userId, member);
    playback.waitFor(userId);
  }

  function leave(userId: string): void {
    const member = members.get(userId);
    if (!member) return;
    member.cancelGrace?.();
    members.delete(userId);
    if (member.isHost) {
      close('theHostEndedTheWatchParty');
      return;
    }
    to()('room:participant_left', { userId, username: member.username });
    chat.announce(member, 'left');
    playback.stopWaitingFor(userId);
  }

  function close(reason: ErrorKey): void {
    stopWaitingForHost();
    playback.stop();
    const words = roomClosedPayload(code, reason, false);
    to()('room:closed', words);
    for (const { emit } of admission.endKnocks()) emit('room:closed', words);
    for (const member of members.values()) member.cancelGrace?.();
    members.clear();
    onClosed();
  }

  function setReady(member: Member, ready: boolean): void {
    if (member.ready === ready) return;
    member.ready = ready;
    to()('room:ready_state', { userId: member.userId, ready });
  }

  /** Everybody has to report again that they are ready, since players may have failed after the last start. */
  function beginStart(position: number): void {
    for (const member of members.values()) setReady(member, false);
    playback.arm(position);
  }

  return {
    code,
    hostId,
    matchKey,
    settings,
    playback,
    film,
    chat,
    admission,
    /**
     * All users who were ever invited, with the title that their last invite named. When the room closes, their invites
     * are revoked, for offline users as soon as they reconnect.
     */
    invited: new Map<string, PartyMedia>(),
    /** Invited users whose invite was accepted or withdrawn while the room stays open. */
    uninvited: new Set<string>(),
    size: () => members.size,
    member: (userId: string) => members.get(userId),
    objectionTo,
    leave,
    close,

    /** `objection` is checked last: a user who may not join anyway isn't asked about a party on another device. */
    join(connection: Connection, objection?: RoomRefusal): RoomJoinResponse {
      const { userId } = connection;
      const refused = admission.refuseRemoved(connection) ?? objectionTo(userId);
      if (refused) return refused;
      if (settings.approveJoins && !admission.isAdmitted(userId)) return admission.knock(connection);
      if (objection) return objection;
      // Withdraws the user's join request, which is still pending if the host has invited them in the meantime.
      admission.withdrawKnock(userId);
      seat(connection);
      return { room: snapshot(userId) };
    },

    /** Called after the response to a join. Sends what the room's snapshot in that response lacks. */
    catchUp({ userId, emit }: Connection): void {
      if (userId === hostId) {
        admission.emitKnocks();
        playback.stopIfOver(film.snapshot().source?.durationSec);
        playback.catchUpHost();
      } else if (members.get(hostId)?.connection === null) emit('room:host_disconnected', { graceMs: HOST_GRACE_MS });
    },

    /** After a lost connection, the member keeps the seat for a while. */
    lose(connection: Connection): void {
      const { userId } = connection;
      admission.lose(connection);
      const member = members.get(userId);
      if (member?.connection !== connection) return;
      if (member.isHost) {
        waitForHost('theHostLostTheConnection', HOST_GRACE_MS);
        emitToGuests('room:host_disconnected', { graceMs: HOST_GRACE_MS });
      } else member.cancelGrace = clock.after(GRACE_MS, () => leave(userId));
      move(member, { connection: null });
    },

    kick(userId: string): void {
      const member = members.get(userId);
      if (!member || member.isHost) return;
      admission.remove(userId, member.connection);
      leave(userId);
    },

    setReady,

    /** A guest may browse the app while the party continues without them. */
    setPresent(member: Member, present: boolean): void {
      if (!member.isHost && member.present !== present) move(member, { present });
    },

    startAt: beginStart,

    /** A player that has loaded the previous title does not count as ready. */
    loaded(member: Member, title: Message<'room:playback_ready'>): void {
      if ((!title || film.isCurrent(title)) && playback.ready(member.userId)) setReady(member, true);
    },

    changeMedia(change: Message<'room:media_change'>): void {
      film.change(change);
      beginStart(change.position);
    },
  };
}
