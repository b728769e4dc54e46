import { randomUUID } from 'node:crypto';
import * as v from 'valibot';
import type { CreatedRoom, HostedParty, InviteResponse, RoomJoinResponse } from '../../src/party/partyProtocol';
import { PARTY_CODE_LENGTH } from '../../src/party/rules/friendCodes';
import { randomCode } from '../friends/friendCodes';
import { type ErrorKey, errorFields, HttpError, httpError } from '../http/httpError';
import type { Caller } from '../http/signedIn';
import { createThrottle } from '../http/throttle';
import { MESSAGE_SCHEMAS, type Message, type NewRoom } from './partyMessages';
import type { Connection, TimerClock, UserDirectory } from './partyTypes';
import { createPresence } from './presence';
import { createRoom, MAX_MEMBERS, type Room, roomClosedPayload } from './room';

const KEPT_CODES = 1000;

type EventName = keyof typeof MESSAGE_SCHEMAS;
type Seat = { room: Room; member: NonNullable<ReturnType<Room['member']>> };
type Reply = (response: unknown) => void;
type Handlers = { [Event in EventName]: (from: Connection, message: Message<Event>, reply: Reply) => void };

/** All watch party rooms, and the handlers of the party socket's events. Rooms are in memory only. */
export function createParties(clock: TimerClock, users: UserDirectory) {
  const presence = createPresence(users);
  const rooms = new Map<string, Room>();
  /** Codes of the rooms where users have a seat or a pending join request. Entries may be outdated. */
  const [seatedAt, knockingAt] = [new Map<string, string>(), new Map<string, string>()];
  const hosted = new Map<string, { room: Room; profileId: string | null }>();
  /** The last rooms that ended, with their invited users, who learn of it when they open a link or reconnect. */
  const ended = new Map<string, ReadonlySet<string>>();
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

  /** Whether the user is in a party on another device, even if that device is disconnected at the moment. */
  function isElsewhere({ userId, sessionId }: Pick<Connection, 'userId' | 'sessionId'>): boolean {
    const member = seatOf(userId)?.member;
    return !!member && member.sessionId !== sessionId;
  }

  /** The reason why the user has to confirm before joining a room, if any. */
  function objectionToMove(from: Connection, code: string): ErrorKey | undefined {
    const { room, member } = seatOf(from.userId) ?? {};
    const isSameRoom = room?.code === code;
    // If the phone lost its connection, its user can continue the same party on a tablet without being asked.
    if (isElsewhere(from) && !(isSameRoom && !member?.connection)) return 'thisAccountIsInAWatchParty';
    return member?.isHost && !isSameRoom && room!.size() > 1 ? 'youAreHostingAWatchParty' : undefined;
  }

  function leaveSeat(userId: string, by?: Connection, reason: ErrorKey = 'youJoinedAnotherParty'): void {
    const { room, member } = seatOf(userId) ?? {};
    if (!room || !member) return;
    const { connection } = member;
    if (connection !== by) connection?.emit('room:closed', roomClosedPayload(room.code, reason, !member.isHost));
    room.leave(userId);
  }

  function withdrawKnock(userId: string): void {
    rooms.get(knockingAt.get(userId) ?? '')?.admission.withdrawKnock(userId);
    knockingAt.delete(userId);
  }

  function hostedPartyOf(userId: string): HostedParty | null {
    const { room, profileId } = hosted.get(userId) ?? {};
    if (!room || !users.showsActivity(userId, profileId)) return null;
    const { title, poster = null, type: mediaType } = room.film.media();
    return { code: room.code, title, poster, mediaType, approvalRequired: room.settings.approveJoins };
  }

  function announce(userId: string): void {
    const party = hostedPartyOf(userId);
    if (party) presence.friendsOf(userId)('friend:party_started', { userId, party });
  }

  function forget({ code, hostId, invited }: Room): void {
    if (hostedPartyOf(hostId)) presence.friendsOf(hostId)('friend:party_ended', { userId: hostId, code });
    presence.to(...invited.keys())('friend:invite_revoked', { roomCode: code });
    rooms.delete(code);
    hosted.delete(hostId);
    ended.set(code, new Set(invited.keys()));
    for (const oldest of ended.keys()) if (ended.size > KEPT_CODES) ended.delete(oldest);
  }

  function withdrawInvite({ code, invited, uninvited }: Room, userId: string): void {
    if (!invited.has(userId)) return;
    uninvited.add(userId);
    presence.to(userId)('friend:invite_revoked', { roomCode: code });
  }

  function join(from: Connection, { code, takesSeat }: Message<'room:join'>, reply: Reply): void {
    const { userId } = from;
    limits.joins.take(userId);
    const room = rooms.get(code);
    const objection = takesSeat ? undefined : objectionToMove(from, code);
    const response: RoomJoinResponse =
      room?.join(from, objection && { ...errorFields(objection), isSeatElsewhere: true }) ??
      errorFields('roomNotFoundOrExpired');
    reply(response);
    if ('error' in response) {
      // A device that rejoins automatically after a lost connection ignores the error response and handles only this
      // event. Its room may be gone, for example because the backend was restarted.
      const lost = response.isSeatElsewhere ? 'youAreInAPartyOnAnother' : 'youAreNoLongerInThisParty';
      from.emit('room:closed', roomClosedPayload(code, room ? lost : 'thisPartyIsNoLongerRunning', room !== undefined));
      return;
    }
    if (knockingAt.get(userId) !== code) withdrawKnock(userId);
    if ('room' in response) {
      if (seatedAt.get(userId) !== code) leaveSeat(userId, from);
      seatedAt.set(userId, code);
      room?.catchUp(from);
      // The user's other devices may still show the invite.
      if (room) withdrawInvite(room, userId);
    } else knockingAt.set(userId, code);
  }

  function inviteFrom({ room, member }: Seat) {
    const { title: mediaTitle, imdbId, type: mediaType, season = null, episode = null, poster } = room.film.media();
    const { userId: fromUserId, username: fromUsername, avatar: fromAvatar } = member;
    const media = { mediaTitle, imdbId, mediaType, season, episode, poster: poster ?? null };
    return { roomCode: room.code, fromUserId, fromUsername, fromAvatar, ...media };
  }

  function invite({ userId }: Connection, { targetUserId, roomCode }: Message<'watchparty:invite'>): InviteResponse {
    limits.invites.take(userId);
    const refuse = (key: ErrorKey) => ({ success: false, ...errorFields(key) });
    const { room, member } = seatOf(userId) ?? {};
    if (!member || room?.code !== roomCode) return refuse('roomNotFoundOrExpired');
    if (!users.friendsOf(userId).includes(targetUserId)) return refuse('youCanOnlyInviteYourFriends');
    if (room.member(targetUserId)) return refuse('thisFriendIsAlreadyInThe');
    const { error, messageKey } = room.objectionTo(targetUserId) ?? {};
    if (typeof error === 'string') return { success: false, error, messageKey };
    if (error) return refuse('thisFriendCannotJoinThisParty');
    if (!presence.isOnline(targetUserId)) return refuse('thisFriendIsNotOnlineRight');
    if (member.isHost) room.admission.admit(targetUserId);
    // Apps ignore further invites to a room while they show the first, so an invite that names the previous film is
    // withdrawn.
    const invitedTo = room.invited.get(targetUserId);
    if (invitedTo && !room.film.isCurrent(invitedTo)) withdrawInvite(room, targetUserId);
    room.invited.set(targetUserId, room.film.media());
    room.uninvited.delete(targetUserId);
    presence.to(targetUserId)('friend:invite_received', inviteFrom({ room, member }));
    return { success: true, approvalRequired: room.settings.approveJoins && !member.isHost };
  }

  /**
   * A handler that runs only for senders with the role `who`. It gets the sender's seat.
   *
   * Events that a device queued while it was offline arrive before it has rejoined. They are ignored unless `late` is
   * true: a chat message is still worth reading, but a pause from a minute ago must not stop the film.
   */
  const by =
    <Sent>(who: 'member' | 'controller' | 'host', run: (seat: Seat, message: Sent) => void, { late = false } = {}) =>
    (from: Connection, message: Sent) => {
      const seat = seatOf(from.userId);
      if (!seat) return;
      const { room, member } = seat;
      // Until the device has rejoined, its seat has the old connection, which may look open after a switch from Wi-Fi
      // to mobile data.
      if (member.connection !== from && !(late && member.sessionId === from.sessionId)) return;
      const isOpen = who === 'member' || (who === 'controller' && room.settings.pauseMode === 'everyone');
      if (isOpen || member.isHost) run(seat, message);
    };

  const handlers: Handlers = {
    keepalive(from) {
      if (seatOf(from.userId)?.member.connection === from) from.emit('room:alive');
      // Updates the progress that friends see.
      presence.emitActivities(from.userId);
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
        room.chat.say(member, text);
      },
      { late: true },
    ),
    'room:reaction': by('member', ({ room, member }, { emote }) => {
      limits.talk.take(`reaction ${member.userId}`);
      room.chat.react(member, emote);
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
    'room:source_update': by('host', ({ room }, { source }) => room.film.setSource(source)),
    'room:join_decision': by('host', ({ room }, decision) => room.admission.decide(decision)),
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
      // Joins have their own limit. Older apps send minutes of queued positions before they rejoin.
      if (event !== 'room:join') limits.events.take(from.userId);
      if (typeof event !== 'string' || !Object.hasOwn(MESSAGE_SCHEMAS, event)) return;
      const message = v.safeParse(MESSAGE_SCHEMAS[event as EventName], values[0], { abortEarly: true });
      if (message.success) handlers[event as EventName](from, message.output as never, reply);
      else reply({ error: { code: 'INVALID' } });
    } catch (error) {
      if (!(error instanceof HttpError)) console.error('A party event failed:', error);
      const { body } = error instanceof HttpError ? error : { body: { error: { code: 'INTERNAL' } } };
      reply(body);
      // The sender's app already shows the chat message as sent, so a system message corrects that.
      if (event !== 'room:chat') return;
      const text = 'Your last message was not sent. Wait a moment.';
      const sent = { kind: 'system', event: 'unsent', text } as const;
      from.emit('room:chat', { id: randomUUID(), userId: from.userId, username: '', ...sent });
    }
  }

  return {
    presence,
    hostedPartyOf,

    /** Call this when the user has changed what friends may see of them. */
    emitAgain(userId: string): void {
      presence.emitActivities(userId);
      if (hosted.has(userId)) presence.friendsOf(userId)('friend:list_changed');
    },

    /** Creates a room. Closes the one that the user already hosts, if any. */
    open({ accountId: userId, sessionId, profileId }: Omit<Caller, 'deviceId'>, wanted: NewRoom): CreatedRoom {
      limits.rooms.take(userId);
      if (isElsewhere({ userId, sessionId }) && !wanted.takesSeat)
        throw httpError(409, 'thisAccountIsInAWatchParty', { isSeatElsewhere: true });
      hosted.get(userId)?.room.close('theHostStartedAnotherParty');
      leaveSeat(userId);
      let code = randomCode(PARTY_CODE_LENGTH);
      while (rooms.has(code) || ended.has(code)) code = randomCode(PARTY_CODE_LENGTH);
      const room: Room = createRoom(code, userId, wanted, { clock, users, onClosed: () => forget(room) });
      rooms.set(code, room);
      hosted.set(userId, { room, profileId });
      announce(userId);
      return { roomCode: code, matchKey: room.matchKey };
    },

    /** Public information for a link to the room. Members see a full room as open, since they have a seat in it. */
    preview(typed: string, accountId: string | null) {
      const code = typed.toUpperCase();
      const room = rooms.get(code);
      if (!room) return ended.has(code) ? { status: 'ended' } : undefined;
      const { title, type, season, episode } = room.film.media();
      const seats = { used: room.size(), max: MAX_MEMBERS };
      const status = seats.used < seats.max || room.member(accountId ?? '') ? 'open' : 'full';
      return { status, title, type, season, episode, hostName: users.describe(room.hostId).username, seats };
    },

    /**
     * Call this after a friendship has ended. If one of the two hosts a party and has invited the other, withdraws the
     * invite. If the other has joined already, they stay. Invites from other members stay valid.
     */
    withdrawInvites(one: string, other: string): void {
      for (const [host, guest] of [[one, other] as const, [other, one] as const]) {
        const room = hosted.get(host)?.room;
        if (!room || room.member(guest) || !room.admission.withdrawAdmission(guest)) continue;
        withdrawInvite(room, guest);
      }
    },

    /** After a block, removes both users from each other's party and withdraws their invites to it. */
    separate(by: string, blocked: string): void {
      const left = seatOf(by)?.room;
      if (left?.hostId === blocked) {
        // Blocking the host counts as leaving the party, not as being removed from it. `friend:party_ended` withdraws
        // the app's offer to rejoin.
        leaveSeat(by, undefined, 'youAreNoLongerInThisParty');
        presence.to(by)('friend:party_ended', { userId: blocked, code: left.code });
      }
      for (const [host, other] of [[by, blocked] as const, [blocked, by] as const]) {
        const room = hosted.get(host)?.room;
        if (!room) continue;
        room.admission.withdrawKnock(other);
        room.kick(other);
        withdrawInvite(room, other);
      }
    },

    connect(connection: Connection) {
      const { userId } = connection;
      presence.arrive(connection);
      // Repeats `friend:invite_revoked`, since the device may have been offline when it was first sent.
      const emitRevoked = (roomCode: string) => connection.emit('friend:invite_revoked', { roomCode });
      for (const { code, uninvited } of rooms.values()) if (uninvited.has(userId)) emitRevoked(code);
      for (const [code, invited] of ended) if (invited.has(userId)) emitRevoked(code);
      // A page that was closed during a party has forgotten it, so its user gets an invite to return. A page that only
      // lost its connection ignores the invite. The sender's name is empty because no other user sent it.
      const seat = seatOf(userId);
      if (seat && (seat.member.connection === null || !isElsewhere(connection))) {
        seat.room.invited.set(userId, seat.room.film.media());
        seat.room.uninvited.delete(userId);
        connection.emit('friend:invite_received', { ...inviteFrom(seat), fromUsername: '' });
      }
      return {
        receive: (event: unknown, ...values: unknown[]) => receive(connection, event, values),
        /**
         * 'closed': the device disconnected on purpose, as on sign-out, and its user leaves at once. Otherwise the
         * seat is kept for a while. 'silent': the connection timed out, so the device may have missed the last events.
         */
        end(how: 'closed' | 'lost' | 'silent'): void {
          if (how !== 'silent') rooms.get(seatedAt.get(userId) ?? '')?.admission.noteReceived(connection);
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
