import { randomUUID } from 'node:crypto';
import * as v from 'valibot';
import type { CreatedRoom, HostedParty, InviteAnswer, RoomJoinAnswer } from '../../src/party/partyProtocol';
import { randomCode } from '../friends/friendCodes';
import { Refusal, type RefusalKey, refusal, wordsOf } from '../http/refusal';
import type { Caller } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import { MESSAGES, type Message, type NewRoom } from './partyMessages';
import type { Connection, People, TimerClock } from './partyTypes';
import { createPresence } from './presence';
import { closedWords, createRoom, MOST_MEMBERS, type Room } from './room';

const CODE_LENGTH = 6;
const KEPT_CODES = 1000;
const isSeatElsewhere = true;

type EventName = keyof typeof MESSAGES;
type Seat = { room: Room; member: NonNullable<ReturnType<Room['member']>> };
type Reply = (answer: unknown) => void;
type Handlers = { [Event in EventName]: (from: Connection, message: Message<Event>, reply: Reply) => void };

/** All rooms, and the party socket's events. Rooms live in memory: they end with the process. */
export function createParties(clock: TimerClock, people: People) {
  const presence = createPresence(people);
  const rooms = new Map<string, Room>();
  /** The room that a user sits in or knocks at. It may have let go of them since. */
  const [seatedAt, knockingAt] = [new Map<string, string>(), new Map<string, string>()];
  const hosted = new Map<string, { room: Room; profileId: string | null }>();
  /** The codes of the last rooms that are over: whoever follows a link late is told so. */
  const ended = new Set<string>();
  const limits = {
    events: createThrottle(clock, { limit: 200, windowMs: 10_000 }),
    talk: createThrottle(clock, { limit: 20, windowMs: 10_000 }),
    joins: createThrottle(clock, { limit: 30, windowMs: 60_000 }),
    invites: createThrottle(clock, { limit: 30, windowMs: 60_000 }),
    rooms: createThrottle(clock, { limit: 20, windowMs: 60_000 }),
  };

  function seatOf(userId: string): Seat | undefined {
    const room = rooms.get(seatedAt.get(userId) ?? '');
    const member = room?.member(userId);
    return room && member && { room, member };
  }

  /** Whether another device of the account has its seat. One that has lost its line may be back in a moment. */
  function isElsewhere({ userId, sessionId }: Pick<Connection, 'userId' | 'sessionId'>): boolean {
    const member = seatOf(userId)?.member;
    return !!member && member.sessionId !== sessionId;
  }

  /** What the user should be asked about before they join a room. */
  function objectionToMove(from: Connection, code: string): RefusalKey | undefined {
    const { room, member } = seatOf(from.userId) ?? {};
    const isSameRoom = room?.code === code;
    // Whoever goes on with their party after a device has died takes nothing from anybody.
    if (isElsewhere(from) && !(isSameRoom && !member?.connection)) return 'thisAccountIsInAWatchParty';
    return member?.isHost && !isSameRoom && room!.size() > 1 ? 'youAreHostingAWatchParty' : undefined;
  }

  /** An account sits in one room at a time. */
  function leaveSeat(userId: string, by?: Connection, reason: RefusalKey = 'youJoinedAnotherParty'): void {
    const { room, member } = seatOf(userId) ?? {};
    if (!room || !member) return;
    const { connection } = member;
    if (connection !== by) connection?.tell('room:closed', closedWords(room.code, reason, !member.isHost));
    room.leave(userId);
  }

  function withdrawKnock(userId: string): void {
    rooms.get(knockingAt.get(userId) ?? '')?.withdrawKnock(userId);
    knockingAt.delete(userId);
  }

  function hostedPartyOf(userId: string): HostedParty | null {
    const { room, profileId } = hosted.get(userId) ?? {};
    if (!room || !people.showsActivity(userId, profileId)) return null;
    const { title, poster = null, type: mediaType } = room.media();
    return { code: room.code, title, poster, mediaType, approvalRequired: room.settings.approveJoins };
  }

  function announce(userId: string): void {
    const party = hostedPartyOf(userId);
    if (party) presence.friendsOf(userId)('friend:party_started', { userId, party });
  }

  function forget({ code, hostId, invited }: Room): void {
    if (hostedPartyOf(hostId)) presence.friendsOf(hostId)('friend:party_ended', { userId: hostId, code });
    presence.to(...invited)('friend:invite_revoked', { roomCode: code });
    rooms.delete(code);
    hosted.delete(hostId);
    ended.add(code);
    for (const oldest of ended) if (ended.size > KEPT_CODES) ended.delete(oldest);
  }

  function join(from: Connection, { code, takesSeat }: Message<'room:join'>, reply: Reply): void {
    const { userId } = from;
    limits.joins.take(userId);
    const room = rooms.get(code);
    if (knockingAt.get(userId) !== code) withdrawKnock(userId);
    const objection = takesSeat ? undefined : objectionToMove(from, code);
    const answer: RoomJoinAnswer =
      room?.join(from, objection && { ...wordsOf(objection), isSeatElsewhere }) ?? wordsOf('roomNotFoundOrExpired');
    reply(answer);
    if ('error' in answer) {
      // A device that comes back to a room which it has lost, by a restart for one, heeds no refusal but this.
      const lost = answer.isSeatElsewhere ? 'youAreInAPartyOnAnother' : 'youAreNoLongerInThisParty';
      from.tell('room:closed', closedWords(code, room ? lost : 'thisPartyIsNoLongerRunning', room !== undefined));
    } else if ('room' in answer) {
      if (seatedAt.get(userId) !== code) leaveSeat(userId, from);
      seatedAt.set(userId, code);
      room?.catchUp(from);
    } else knockingAt.set(userId, code);
  }

  function invite({ userId }: Connection, { targetUserId, roomCode }: Message<'watchparty:invite'>): InviteAnswer {
    limits.invites.take(userId);
    const refuse = (key: RefusalKey) => ({ success: false, ...wordsOf(key) });
    const { room, member } = seatOf(userId) ?? {};
    if (!member || room?.code !== roomCode) return refuse('roomNotFoundOrExpired');
    if (!people.friendsOf(userId).includes(targetUserId)) return refuse('youCanOnlyInviteYourFriends');
    if (room.member(targetUserId)) return refuse('thisFriendIsAlreadyInThe');
    if (room.objectionTo(targetUserId)) return refuse('thisFriendCannotJoinThisParty');
    if (!presence.isOnline(targetUserId)) return refuse('thisFriendIsNotOnlineRight');
    if (member.isHost) room.admit(targetUserId);
    room.invited.add(targetUserId);
    const { title, imdbId, type, season = null, episode = null, poster = null } = room.media();
    presence.to(targetUserId)('friend:invite_received', {
      ...{ roomCode, fromUserId: userId, fromUsername: member.username, fromAvatar: member.avatar },
      ...{ mediaTitle: title, imdbId, mediaType: type, season, episode, poster },
    });
    return { success: true, approvalRequired: room.settings.approveJoins && !member.isHost };
  }

  /**
   * A handler for those who have the right. No event names its room: it is the sender's. What a device kept while it was
   * away arrives before it has joined again, and counts only where it is still true by then (`late`).
   */
  const by =
    <Sent>(who: 'member' | 'controller' | 'host', run: (seat: Seat, message: Sent) => void, { late = false } = {}) =>
    (from: Connection, message: Sent) => {
      const seat = seatOf(from.userId);
      if (!seat) return;
      const { room, member } = seat;
      // By its sign-in: a line that has died with its network still looks open for a while.
      if (member.connection !== from && !(late && member.sessionId === from.sessionId)) return;
      const isOpen = who === 'member' || (who === 'controller' && room.settings.pauseMode === 'everyone');
      if (isOpen || member.isHost) run(seat, message);
    };

  const handlers: Handlers = {
    keepalive(from) {
      if (seatOf(from.userId)?.member.connection === from) from.tell('room:alive');
      // Friends see how far the film has come since.
      presence.tellActivities(from.userId);
    },
    'time:sync': (_from, _deviceTime, reply) => reply({ serverTs: clock.now() }),
    'activity:update': presence.setActivity,
    'activity:clear': (from) => presence.setActivity(from, null),
    'watchparty:invite': (from, message, reply) => reply(invite(from, message)),
    'room:join': join,
    'room:leave'(from, named) {
      const { userId } = from;
      withdrawKnock(userId);
      const room = seatOf(userId)?.room;
      if (room && room.code === named?.code && !isElsewhere(from)) room.leave(userId);
    },
    'room:chat': by(
      'member',
      ({ room, member }, { text }) => {
        limits.talk.take(member.userId);
        room.chat(member, text);
      },
      { late: true },
    ),
    'room:reaction': by('member', ({ room, member }, { emote }) => {
      limits.talk.take(`reaction ${member.userId}`);
      room.react(member, emote);
    }),
    'room:ready': by('member', ({ room, member }, { ready }) => room.setReady(member, ready), { late: true }),
    'room:playback_ready': by('member', ({ room, member }, title) => room.loaded(member, title)),
    'room:present': by('member', ({ room, member }, { present }) => room.setPresent(member, present), { late: true }),
    'room:stall': by('member', ({ room, member }, stall) => room.playback.stall(member.userId, stall)),
    'room:play': by('controller', ({ room, member }, { position }) => room.playback.play(member.userId, position)),
    'room:pause': by('controller', ({ room, member }, { position }) => room.playback.pause(member.userId, position)),
    'room:sync': by('host', ({ room }, sample) => room.playback.sample(sample)),
    'room:seek': by('host', ({ room }, { position }) => room.playback.seek(position)),
    'room:start_at': by('host', ({ room }, { position }) => room.startAt(position)),
    'room:force_start': by('host', ({ room }) => room.playback.forceStart()),
    'room:source_update': by('host', ({ room }, { source }) => room.setSource(source)),
    'room:join_decision': by('host', ({ room }, decision) => room.decide(decision)),
    'room:kick': by('host', ({ room }, { userId }) => room.kick(userId), { late: true }),
    'room:media_change': by(
      'host',
      ({ room }, change) => {
        room.changeMedia(change);
        announce(room.hostId);
      },
      { late: true },
    ),
  };

  function receive(from: Connection, event: unknown, values: unknown[]): void {
    const last = values.at(-1);
    const reply = typeof last === 'function' ? (last as Reply) : () => {};
    try {
      limits.events.take(from.userId);
      if (typeof event !== 'string' || !Object.hasOwn(MESSAGES, event)) return;
      const message = v.safeParse(MESSAGES[event as EventName], values[0], { abortEarly: true });
      if (message.success) handlers[event as EventName](from, message.output as never, reply);
      else reply({ error: { code: 'INVALID' } });
    } catch (error) {
      if (!(error instanceof Refusal)) console.error('A party event failed:', error);
      const { body } = error instanceof Refusal ? error : { body: { error: { code: 'INTERNAL' } } };
      reply(body);
      // The sender's own screen already shows the message as said.
      if (event !== 'room:chat') return;
      const text = 'Your last message was not sent. Wait a moment.';
      const told = { kind: 'system', event: 'unsent', text } as const;
      from.tell('room:chat', { id: randomUUID(), userId: from.userId, username: '', ...told });
    }
  }

  return {
    presence,
    hostedPartyOf,

    /** After a change of what the user shows. */
    tellAgain(userId: string): void {
      presence.tellActivities(userId);
      if (hosted.has(userId)) presence.friendsOf(userId)('friend:list_changed');
    },

    /** A user hosts one room at a time. */
    open({ accountId: userId, sessionId, profileId }: Omit<Caller, 'deviceId'>, wanted: NewRoom): CreatedRoom {
      limits.rooms.take(userId);
      if (isElsewhere({ userId, sessionId }) && !wanted.takesSeat)
        throw refusal(409, 'thisAccountIsInAWatchParty', { isSeatElsewhere });
      hosted.get(userId)?.room.close('theHostStartedAnotherParty');
      leaveSeat(userId);
      let code = randomCode(CODE_LENGTH);
      while (rooms.has(code) || ended.has(code)) code = randomCode(CODE_LENGTH);
      const room: Room = createRoom(code, userId, wanted, { clock, people, onClosed: () => forget(room) });
      rooms.set(code, room);
      hosted.set(userId, { room, profileId });
      announce(userId);
      return { roomCode: code, matchKey: room.matchKey };
    },

    /** What a link to the room may tell whoever has it. */
    preview(typed: string) {
      const code = typed.toUpperCase();
      const room = rooms.get(code);
      if (!room) return ended.has(code) ? { status: 'ended' } : undefined;
      const { title, type, season, episode } = room.media();
      const seats = { used: room.size(), max: MOST_MEMBERS };
      const status = seats.used < seats.max ? 'open' : 'full';
      return { status, title, type, season, episode, hostName: people.describe(room.hostId).username, seats };
    },

    /** After a block: neither stays in the other's party, nor keeps an invite to it. */
    separate(by: string, blocked: string): void {
      const left = seatOf(by)?.room;
      if (left?.hostId === blocked) {
        // Nobody has removed them, and there is no way back to offer.
        leaveSeat(by, undefined, 'youAreNoLongerInThisParty');
        presence.to(by)('friend:party_ended', { userId: blocked, code: left.code });
      }
      for (const [host, other] of [[by, blocked] as const, [blocked, by] as const]) {
        const room = hosted.get(host)?.room;
        room?.withdrawKnock(other);
        room?.kick(other);
        if (room?.invited.delete(other)) presence.to(other)('friend:invite_revoked', { roomCode: room.code });
      }
    },

    connect(connection: Connection) {
      const { userId } = connection;
      presence.arrive(connection);
      return {
        receive: (event: unknown, ...values: unknown[]) => receive(connection, event, values),
        /** Whoever signs out leaves at once; a lost connection is waited for. One that fell silent may have died earlier. */
        end(how: 'closed' | 'lost' | 'silent'): void {
          if (how !== 'silent') rooms.get(seatedAt.get(userId) ?? '')?.noteHeard(connection);
          const seat = seatOf(userId);
          if (how === 'closed' && seat?.member.connection === connection) seat.room.leave(userId);
          else seat?.room.lose(connection);
          rooms.get(knockingAt.get(userId) ?? '')?.lose(connection);
          presence.depart(connection);
        },
      };
    },
  };
}
