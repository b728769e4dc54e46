import { randomBytes, randomUUID } from 'node:crypto';
import type {
  PartyMedia,
  PartyMember,
  RoomJoinAnswer,
  RoomRefusal,
  WatchPartyRoom,
  WireChatMessage,
  WireSource,
} from '../../src/party/partyProtocol';
import { type RefusalKey, wordsOf } from '../http/refusal';
import { createThrottle } from '../http/throttle';
import type { Message, NewRoom } from './partyMessages';
import type { Connection, People, Tell, TimerClock } from './partyTypes';
import { createRoomPlayback } from './roomPlayback';

export const MOST_MEMBERS = 10;
const MOST_KNOCKS = 20;
const KEPT_MESSAGES = 100;
/** Devices try again after 20 s at the most, so this covers a good half minute without a network. */
const GRACE_MS = 60_000;
const APPROVAL_TIMEOUT_MS = 60_000;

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

/** One party: who is in it, who may come in, and what was said. Only its members hear anything of it. */
export function createRoom(code: string, hostId: string, wanted: NewRoom, { clock, people, onClosed }: RoomServices) {
  const { settings, hostTags: tags, hostDurationSec: durationSec } = wanted;
  const matchKey = randomBytes(16).toString('hex');
  const members = new Map<string, Member>();
  const knocks = new Map<string, { connection: Connection; cancel(): void }>();
  /** Whoever waits each time until the host's answer is due can knock again at once, also when refused by mistake. */
  const knockLimit = createThrottle(clock, { limit: 3, windowMs: 3 * APPROVAL_TIMEOUT_MS });
  /** Those who need not knock. */
  const admitted = new Set([hostId]);
  /**
   * Who was removed, and the line on which they were told, if there was one. It may have died unnoticed: a device that
   * comes back by itself on another must hear of it in place of getting the seat again.
   */
  const removed = new Map<string, Connection | null>();
  let messages: WireChatMessage[] = [];
  let source: WireSource | undefined =
    tags || durationSec ? { ...(tags && { tags }), ...(durationSec && { durationSec }) } : undefined;
  let media: PartyMedia = {
    imdbId: wanted.mediaImdbId,
    type: wanted.mediaType,
    title: wanted.mediaTitle,
    season: wanted.mediaSeason,
    episode: wanted.mediaEpisode,
    poster: wanted.mediaPoster,
    videoId: wanted.mediaVideoId,
  };

  const to =
    (hears?: (userId: string) => boolean): Tell =>
    (event, ...payload) => {
      for (const { userId, connection } of members.values()) {
        if (!hears || hears(userId)) connection?.tell(event, ...payload);
      }
    };
  const host = to((id) => id === hostId);
  const guests = to((id) => id !== hostId);
  const listenersOf = (speaker: string) => to((id) => !people.isBlocked(id, speaker));
  const isThere = ({ connection, present }: Member) => connection !== null && present;
  const presentIds = () => [...members.values()].filter(isThere).map(({ userId }) => userId);
  const playback = createRoomPlayback(clock, { hostId, presentIds, to });
  const cancelExpiry = clock.after(GRACE_MS, () => close('theHostNeverArrived'));
  const publicMember = (member: Member) => {
    const { userId, username, isHost, avatar } = member;
    return { userId, username, isHost, avatar, present: isThere(member) };
  };

  function say({ userId, username }: Member, said: Pick<WireChatMessage, 'text' | 'kind' | 'event'>): void {
    const message = { id: randomUUID(), userId, username, ts: clock.now(), ...said };
    messages = [...messages, message].slice(-KEPT_MESSAGES);
    listenersOf(userId)('room:chat', message);
  }

  const tellOf = (member: Member, event: 'joined' | 'left') =>
    say(member, { text: `${member.username} ${event}`, kind: 'system', event });

  function snapshot(userId: string): WatchPartyRoom {
    return {
      ...{ roomCode: code, isHost: userId === hostId, matchKey, media, settings, serverTs: clock.now() },
      ...(source && { source }),
      participants: [...members.values()].map(publicMember),
      readyUserIds: [...members.values()].filter(({ ready }) => ready).map((member) => member.userId),
      chatHistory: messages.filter((message) => !people.isBlocked(userId, message.userId)),
      ...playback.snapshot(),
    };
  }

  /** Why somebody may not come in. A block is not given away. */
  function objectionTo(userId: string): RoomRefusal | undefined {
    if (userId === hostId || members.has(userId)) return undefined;
    const isStranger = settings.friendsOnly && !people.friendsOf(hostId).includes(userId);
    if (isStranger || [hostId, ...members.keys()].some((id) => people.isBlocked(id, userId))) {
      return { error: { code: 'NOT_ALLOWED' } };
    }
    return members.size + Number(!members.has(hostId)) >= MOST_MEMBERS ? wordsOf('roomIsFull') : undefined;
  }

  function endKnock(userId: string): Connection | undefined {
    const knock = knocks.get(userId);
    if (!knock) return undefined;
    knock.cancel();
    knocks.delete(userId);
    return knock.connection;
  }

  function withdrawKnock(userId: string): void {
    if (endKnock(userId)) host('room:participant_left', { userId, username: '' });
  }

  const tellKnock = (userId: string) => host('room:join_request', { userId, ...people.describe(userId) });

  function knock(connection: Connection): RoomJoinAnswer {
    const { userId } = connection;
    knockLimit.take(userId);
    endKnock(userId);
    if (knocks.size >= MOST_KNOCKS) return wordsOf('tooManyPeopleAreWaitingTo');
    knocks.set(userId, { connection, cancel: clock.after(APPROVAL_TIMEOUT_MS, () => withdrawKnock(userId)) });
    tellKnock(userId);
    return { pendingApproval: true, approvalTimeoutMs: APPROVAL_TIMEOUT_MS };
  }

  /** The room waits only for those who are there, and all read who that is. */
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
    const known = members.get(userId);
    if (userId === hostId) cancelExpiry();
    if (known) {
      known.cancelGrace?.();
      if (known.connection !== connection) {
        known.connection?.tell('room:closed', closedWords(code, 'youJoinedThisPartyOnAnother', true));
      }
      if (known.isHost) guests('room:host_reconnected');
      // A device whose user has gone elsewhere says so next.
      move(known, { connection, sessionId, present: true });
      return;
    }
    const member: Member = {
      ...{ userId, ...people.describe(userId), isHost: userId === hostId, connection, sessionId },
      ...{ ready: false, present: true },
    };
    to()('room:participant_joined', publicMember(member));
    if (!member.isHost) tellOf(member, 'joined');
    members.set(userId, member);
    playback.waitFor(userId);
  }

  function leave(userId: string, hostReason: RefusalKey = 'theHostEndedTheWatchParty'): void {
    const member = members.get(userId);
    if (!member) return;
    member.cancelGrace?.();
    members.delete(userId);
    if (member.isHost) {
      close(hostReason);
      return;
    }
    to()('room:participant_left', { userId, username: member.username });
    tellOf(member, 'left');
    playback.stopWaitingFor(userId);
  }

  function close(reason: RefusalKey): void {
    cancelExpiry();
    playback.stop();
    const words = closedWords(code, reason, false);
    to()('room:closed', words);
    for (const userId of [...knocks.keys()]) endKnock(userId)?.tell('room:closed', words);
    for (const member of members.values()) member.cancelGrace?.();
    members.clear();
    onClosed();
  }

  function setReady(member: Member, ready: boolean): void {
    if (member.ready === ready) return;
    member.ready = ready;
    to()('room:ready_state', { userId: member.userId, ready });
  }

  /** Who was ready for the start before may have had a film that failed. */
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
    /** Who was told of the room by an invite. */
    invited: new Set<string>(),
    media: () => media,
    size: () => members.size,
    member: (userId: string) => members.get(userId),
    admit(userId: string): void {
      admitted.add(userId);
      removed.delete(userId);
    },
    objectionTo,
    withdrawKnock,
    leave,
    close,

    /** Whoever is let in gets a seat, unless something else speaks against that. */
    join(connection: Connection, objection?: RoomRefusal): RoomJoinAnswer {
      const toldOn = removed.get(connection.userId);
      removed.delete(connection.userId);
      if (toldOn !== undefined && toldOn !== connection) {
        connection.tell('room:kicked');
        return wordsOf('youWereRemovedFromThisParty');
      }
      const refused = objectionTo(connection.userId);
      if (refused) return refused;
      if (settings.approveJoins && !admitted.has(connection.userId)) return knock(connection);
      if (objection) return objection;
      seat(connection);
      return { room: snapshot(connection.userId) };
    },

    /** What a snapshot has no place for. It follows the answer to a join. */
    catchUp({ userId, tell }: Connection): void {
      if (userId === hostId) {
        for (const id of knocks.keys()) tellKnock(id);
        playback.catchUpHost();
      } else if (members.get(hostId)?.connection === null) tell('room:host_disconnected', { graceMs: GRACE_MS });
    },

    /** The member keeps the seat for a while. */
    lose(connection: Connection): void {
      const { userId } = connection;
      if (knocks.get(userId)?.connection === connection) withdrawKnock(userId);
      const member = members.get(userId);
      if (member?.connection !== connection) return;
      member.cancelGrace = clock.after(GRACE_MS, () => leave(userId, 'theHostLostTheConnection'));
      if (member.isHost) guests('room:host_disconnected', { graceMs: GRACE_MS });
      move(member, { connection: null });
    },

    decide({ userId, approve }: Message<'room:join_decision'>): void {
      const waiting = endKnock(userId);
      if (waiting && approve) {
        admitted.add(userId);
        waiting.tell('room:join_approved', { code });
      } else waiting?.tell('room:join_denied');
    },

    /** They may come back like anybody else. A block keeps them out. */
    kick(userId: string): void {
      const member = members.get(userId);
      if (!member || member.isHost) return;
      admitted.delete(userId);
      member.connection?.tell('room:kicked');
      removed.set(userId, member.connection);
      leave(userId);
    },
    /** The device has closed the line itself, and so has heard all that was told on it. */
    noteHeard(connection: Connection): void {
      if (removed.get(connection.userId) === connection) removed.delete(connection.userId);
    },

    chat: (member: Member, text: string) => say(member, { text, kind: 'chat' }),
    react: ({ userId, username }: Member, emote: string) =>
      listenersOf(userId)('room:reaction', { userId, username, emote, ts: clock.now() }),
    setReady,

    /** A guest may browse on while the party goes on without them. */
    setPresent(member: Member, present: boolean): void {
      if (!member.isHost && member.present !== present) move(member, { present });
    },

    startAt: beginStart,

    /** A player that has loaded the title before this one is not ready for it. */
    loaded(member: Member, title: Message<'room:playback_ready'>): void {
      const isOther =
        title &&
        (title.imdbId !== media.imdbId ||
          title.season !== (media.season ?? null) ||
          title.episode !== (media.episode ?? null));
      if (!isOther && playback.ready(member.userId)) setReady(member, true);
    },

    setSource(next: WireSource): void {
      // Back in the lobby the host picks again, and the length that tells of the film's end is forgotten.
      playback.stopIfOver(source?.durationSec);
      source = next;
      guests('room:source_update', { source });
    },

    changeMedia({ position, source: next, ...title }: Message<'room:media_change'>): void {
      [media, source] = [title, next];
      guests('room:media_change', { media, position, ts: clock.now(), ...(source && { source }) });
      beginStart(position);
    },
  };
}
