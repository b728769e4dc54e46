import { randomBytes } from 'node:crypto';
import type { PartyMember, RoomJoinResponse, RoomRefusal, WatchPartyRoom } from '../../src/party/partyProtocol';
import { type RefusalKey, wordsOf } from '../http/refusal';
import type { Message, NewRoom } from './partyMessages';
import type { Connection, Emit, People, TimerClock } from './partyTypes';
import { createRoomAdmission } from './roomAdmission';
import { createRoomChat } from './roomChat';
import { createRoomFilm } from './roomFilm';
import { createRoomPlayback } from './roomPlayback';

export const MOST_MEMBERS = 10;
/** Devices try again after 20 s at the most, so this covers a good half minute without a network. */
const GRACE_MS = 60_000;
/** The host's computer may sleep while the others have a break, or watch on. */
const HOST_GRACE_MS = 10 * GRACE_MS;

interface Member extends PartyMember {
  /** Null while the member is waited for. */
  connection: Connection | null;
  /** The device that has the seat. */
  sessionId: string;
  cancelGrace?: () => void;
  ready: boolean;
  present: boolean;
}

interface RoomServices {
  clock: TimerClock;
  people: People;
  onClosed(): void;
}

export type Room = ReturnType<typeof createRoom>;

/** Why a device is in a room no more, which may go on without it. */
export function closedWords(code: string, key: RefusalKey, goesOn: boolean) {
  const { error: reason, messageKey } = wordsOf(key);
  return { code, reason, messageKey, goesOn };
}

/**
 * One party: it gives its members their seats, keeps the seat of whoever loses the connection, and closes with its host.
 * Nobody else hears anything of it.
 */
export function createRoom(code: string, hostId: string, wanted: NewRoom, { clock, people, onClosed }: RoomServices) {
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
  const chat = createRoomChat({ clock, people, to });
  const admission = createRoomAdmission(code, hostId, { clock, people, emitToHost });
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

  /** Without its host, a room goes on for ten minutes as long as somebody else has a seat, and else for one. */
  function waitForHost(reason: RefusalKey, leftMs: number): void {
    stopWaitingForHost = clock.after(GRACE_MS, () => {
      if (leftMs <= GRACE_MS || members.size === 1) return close(reason);
      playback.goOnWithoutHost();
      waitForHost(reason, leftMs - GRACE_MS);
    });
  }

  /** Why somebody may not come in. A block is not given away. */
  function objectionTo(userId: string): RoomRefusal | undefined {
    if (userId === hostId || members.has(userId)) return undefined;
    if (settings.friendsOnly && !people.friendsOf(hostId).includes(userId)) return wordsOf('thisPartyIsFriendsOnly');
    if ([hostId, ...members.keys()].some((id) => people.isBlocked(id, userId))) {
      return { error: { code: 'NOT_ALLOWED' } };
    }
    return members.size + Number(!members.has(hostId)) >= MOST_MEMBERS ? wordsOf('roomIsFull') : undefined;
  }

  /** Others read who is there, in the lobby or at the film, and the room waits only for them. */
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
        returning.connection?.emit('room:closed', closedWords(code, 'youJoinedThisPartyOnAnother', true));
      }
      if (returning.isHost) emitToGuests('room:host_reconnected');
      // A device that comes back while its user is on another screen, such as Home, says so right after this.
      move(returning, { connection, sessionId, present: true });
      return;
    }
    const member: Member = {
      userId,
      ...people.describe(userId),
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

  function close(reason: RefusalKey): void {
    stopWaitingForHost();
    playback.stop();
    const words = closedWords(code, reason, false);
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

  /** Nobody is taken to be ready still: their film may have failed since the start before. */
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
    /** Who was ever told of the room by an invite. They hear of its end, also if they were away when the invite ended. */
    invited: new Set<string>(),
    /** Of those, whose invite was taken back while the room goes on. */
    uninvited: new Set<string>(),
    size: () => members.size,
    member: (userId: string) => members.get(userId),
    objectionTo,
    leave,
    close,

    /** The objection comes last: who may not come in anyway need not be asked about a party on another device. */
    join(connection: Connection, objection?: RoomRefusal): RoomJoinResponse {
      const { userId } = connection;
      const refused = admission.refuseRemoved(connection) ?? objectionTo(userId);
      if (refused) return refused;
      if (settings.approveJoins && !admission.isAdmitted(userId)) return admission.knock(connection);
      if (objection) return objection;
      // The host may have invited somebody who was still asking to be let in.
      admission.withdrawKnock(userId);
      seat(connection);
      return { room: snapshot(userId) };
    },

    /** What a snapshot has no place for. It follows the answer to a join. */
    catchUp({ userId, emit }: Connection): void {
      if (userId === hostId) {
        admission.emitKnocks();
        playback.stopIfOver(film.snapshot().source?.durationSec);
        playback.catchUpHost();
      } else if (members.get(hostId)?.connection === null) emit('room:host_disconnected', { graceMs: HOST_GRACE_MS });
    },

    /** The member keeps the seat for a while. */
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

    /** A guest may browse on while the party goes on without them. */
    setPresent(member: Member, present: boolean): void {
      if (!member.isHost && member.present !== present) move(member, { present });
    },

    startAt: beginStart,

    /** A player that has loaded the title before this one is not ready for it. */
    loaded(member: Member, title: Message<'room:playback_ready'>): void {
      if ((!title || film.isCurrent(title)) && playback.ready(member.userId)) setReady(member, true);
    },

    changeMedia(change: Message<'room:media_change'>): void {
      film.change(change);
      beginStart(change.position);
    },
  };
}
