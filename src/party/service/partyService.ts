import { ackErrorFields, describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import type { ApiClient } from '#/core/requests/apiClient';
import { createTimer } from '#/core/timer';
import { asRecord, numberOrNull, presentFields, textOrNull } from '#/core/values/records';
import { localizeApiError } from '#/i18n/localizeApiError';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import { type PartySource, sanitizeWireSource } from '#/sources/partySource';
import { DEFAULT_PARTY_SETTINGS } from '../partyDefaults';
import { createPartyEvents, type SeatChoice, wpLog } from '../partyEvents';
import type {
  CreatedRoom,
  Friend,
  FriendActivity,
  FriendRequest,
  MatchReason,
  PartyMedia,
  PartySettings,
  RoomJoinAnswer,
  WatchPartyRoom,
} from '../partyProtocol';
import { isRoomClosedForUs } from '../rules/partyExit';
import { type InviteOutcome, inviteOutcome } from '../rules/partyInvites';
import { listOf } from '../rules/startGate';
import { CLOCK_RESYNC_MS } from '../timing/serverTime';
import { friendListeners } from './friendNotices';
import { createPartyClock } from './partyClock';
import { ANSWER_TIMEOUT_MS, type ConnectionServices, connectionError, createPartyConnection } from './partyConnection';
import { createPartyPlayback } from './partyPlayback';
import type { ServerListeners } from './partySocket';

const APPROVAL_TIMEOUT_MS = 60_000;
const DEAD_PARTY_CHECK_MS = 5000;
const DEAD_PARTY_MS = 75_000;

type PartyJoinResult = { pendingApproval: true } | { pendingApproval?: undefined; media: PartyMedia };

interface FriendsLoadResult {
  friends: Friend[];
  requests: FriendRequest[];
  error?: unknown;
}

interface PartyServices extends ConnectionServices {
  monotonicNow(): number;
  api: Pick<ApiClient, 'get' | 'post'>;
}

const isSeatElsewhere = (error: unknown): boolean =>
  [error, asRecord(asRecord(error).response).data].some((said) => asRecord(said).isSeatElsewhere === true);

export type WatchPartyService = ReturnType<typeof createWatchPartyService>;

/** The app's one client of the party socket: rooms, friends, invites and activity. What it hears, it tells through `on`. */
export function createWatchPartyService(services: PartyServices) {
  const { clock, monotonicNow, api } = services;
  const { on, emit } = createPartyEvents();
  const [approval, watchdog, clockResync] = [createTimer(clock), createTimer(clock), createTimer(clock)];
  const runningJoins = new Map<string, Promise<PartyJoinResult | null>>();
  const seenRoomEvents = new Set<string>();
  let room: { code: string; isHost: boolean } | null = null;
  let matchKey: string | null = null;
  let myUserId: string | null = null;
  let currentActivity: FriendActivity | null = null;
  /** The room whose host has still to let the user in. */
  let knockingAt: string | null = null;
  let lastHostSignalAt = 0;

  const connection = createPartyConnection(services, {
    isInParty: () => room !== null,
    onConnect() {
      emit('CONNECTION_STATE', { lost: false });
      serverClock.forgetSamples();
      serverClock.burst();
      if (room) rejoin(room.code);
      // The lost connection has withdrawn the request.
      else if (knockingAt) knockAgain(knockingAt);
      if (currentActivity) send('activity:update', currentActivity);
    },
    onDisconnect: () => room && emit('CONNECTION_STATE', { lost: true }),
    onEvent(event, payload) {
      if (event.startsWith('room:')) {
        if (!seenRoomEvents.has(event)) wpLog('room_event_first_seen', { event });
        seenRoomEvents.add(event);
        lastHostSignalAt = monotonicNow();
      }
      // What was on its way when the user left belongs to no room.
      const listeners = room ? inRoom : always;
      if (Object.hasOwn(listeners, event)) listeners[event as keyof ServerListeners]?.(asRecord(payload) as never);
    },
  });
  const { send, ensureConnected } = connection;
  const serverClock = createPartyClock(services, connection);
  const playback = createPartyPlayback({
    ...{ clock, monotonicNow, send, emit },
    serverNow: serverClock.serverNow,
    isHost: () => room?.isHost ?? false,
    myUserId: () => myUserId,
    onArm: serverClock.burst,
  });

  function knockAt(code: string | null): void {
    if (code === knockingAt) return;
    knockingAt = code;
    emit('KNOCKING', { code });
  }

  function stopKnocking(): void {
    approval.cancel();
    knockAt(null);
  }

  function deny(reason?: string): void {
    stopKnocking();
    emit('JOIN_DENIED', reason ? { reason } : {});
  }

  function forgetRoom(): void {
    playback.reset();
    watchdog.cancel();
    clockResync.cancel();
    room = null;
    matchKey = null;
  }

  function closeRoom(reason: string | undefined, goesOn = false): void {
    forgetRoom();
    emit('ROOM_CLOSED', { reason, goesOn });
  }

  function startWatchdog(): void {
    seenRoomEvents.clear();
    lastHostSignalAt = monotonicNow();
    clockResync.repeat(CLOCK_RESYNC_MS, serverClock.burst);
    watchdog.repeat(DEAD_PARTY_CHECK_MS, () => {
      const silentMs = Math.round(monotonicNow() - lastHostSignalAt);
      if (room?.isHost || silentMs < DEAD_PARTY_MS) return;
      wpLog('dead_party_detected', { silentMs });
      closeRoom(t('The party stopped responding.'));
    });
  }

  function enter(snapshot: WatchPartyRoom, rejoin: boolean): void {
    if (!rejoin) playback.reset();
    room = { code: snapshot.roomCode, isHost: snapshot.isHost };
    matchKey = snapshot.matchKey || matchKey;
    startWatchdog();
    serverClock.seed(snapshot.serverTs);
    serverClock.burst();
    playback.applySnapshot(snapshot);
    // After a lost connection also an empty list is news: the hold may have ended meanwhile.
    const userIds = listOf(snapshot.stalledUserIds);
    if (rejoin || userIds.length > 0) emit('STALL_STATE', { userIds, timedOut: false });
    emit('ROOM_JOINED', { ...snapshot, source: snapshot.source ? sanitizeWireSource(snapshot.source) : null, rejoin });
  }

  function rejoin(code: string): void {
    send('room:join', { code, caps: ['v3'] }, (answer) => {
      if (room?.code === code && answer && 'room' in answer) enter(answer.room, true);
    });
  }

  function knockAgain(code: string): void {
    send('room:join', { code, caps: ['v3'] }, (answer) => {
      if (room || knockingAt !== code) return;
      const result = takeAnswer(code, answer);
      if (result instanceof Error) deny(friendsErrorText(describeFriendsFailure(result), ''));
      else if (!result.pendingApproval) emit('JOIN_APPROVED', { code });
    });
  }

  /** What would take the account out of another party does so only when the user has agreed. Else it answers null. */
  async function withSeat<Result>(run: (takesSeat?: true) => Promise<Result>): Promise<Result | null> {
    const asker = myUserId;
    try {
      return await run();
    } catch (error) {
      if (!isSeatElsewhere(error)) throw error;
      const choice = await new Promise<SeatChoice>((answer) => emit('SEAT_TAKEN', { answer }));
      if (choice === 'refused') throw error;
      return choice === 'goOnHere' && asker === myUserId ? run(true) : null;
    }
  }

  async function join(code: string, takesSeat?: true): Promise<PartyJoinResult> {
    const asker = myUserId;
    await connection.whenConnected();
    stopKnocking();
    return new Promise((resolve, reject) => {
      let isLate = false;
      const cancel = clock.after(ANSWER_TIMEOUT_MS, () => {
        isLate = true;
        if (room?.code !== code && asker === myUserId) send('room:leave', { code });
        reject(connectionError('Connection timeout'));
      });
      // Taken in at once: the events that follow the answer must find the user in the room.
      send('room:join', { code, caps: ['v3'], ...(takesSeat && { takesSeat }) }, (answer) => {
        if (isLate || asker !== myUserId) return;
        cancel();
        const result = takeAnswer(code, answer);
        if (result instanceof Error) reject(result);
        else resolve(result);
      });
    });
  }

  function takeAnswer(code: string, answer: RoomJoinAnswer): PartyJoinResult | Error {
    const said = asRecord(localizeApiError(answer));
    const { error, isSeatElsewhere, pendingApproval, approvalTimeoutMs, room: snapshot } = said;
    if (!isSeatElsewhere) emit('JOIN_ANSWERED', { code });
    if (pendingApproval === true) {
      knockAt(code);
      const waitMs = numberOrNull(approvalTimeoutMs) ?? APPROVAL_TIMEOUT_MS;
      approval.start(waitMs, () => deny(t("The host didn't respond to your request")));
      return { pendingApproval };
    }
    if (snapshot && 'room' in answer) {
      stopKnocking();
      enter(answer.room, false);
      return { media: answer.room.media };
    }
    const fields = ackErrorFields(error);
    const message = fields.serverError ?? fields.serverCode ?? 'Join failed';
    return Object.assign(new Error(message), { ...fields, isSeatElsewhere });
  }

  /** Whoever asks for a code that is being joined shares that join. Null: the user stays with the party they are in. */
  function joinRoom(typed: string): Promise<PartyJoinResult | null> {
    const code = typed.toUpperCase();
    const running =
      runningJoins.get(code) ?? withSeat((takesSeat) => join(code, takesSeat)).finally(() => runningJoins.delete(code));
    runningJoins.set(code, running);
    return running;
  }

  function leave(): void {
    const left = room;
    send('room:leave', left ? { code: left.code } : {});
    forgetRoom();
    emit('ROOM_LEFT', { wasHost: left?.isHost ?? false });
  }

  function leaveRoom(): void {
    ensureConnected();
    leave();
  }

  const always: ServerListeners = {
    ...friendListeners(emit),
    'room:closed'({ code, reason: message, messageKey, goesOn }) {
      const reason = textOrNull(asRecord(localizeApiError({ message, messageKey })).message) ?? undefined;
      const [current, inParty] = [room?.code ?? null, room !== null];
      if (isRoomClosedForUs({ closedCode: code, currentCode: current, inParty })) {
        wpLog('room_closed', { reason, code });
        closeRoom(reason, goesOn === true);
        return;
      }
      wpLog('room_closed_ignored', { code: code ?? null, current, inParty });
      if (!inParty && knockingAt) deny(t('That party has ended'));
    },
    'room:join_approved'({ code }) {
      stopKnocking();
      if (code) emit('JOIN_APPROVED', { code });
    },
    'room:join_denied': () => deny(),
  };

  const inRoom: ServerListeners = {
    ...always,
    ...playback.listeners,
    'room:participant_joined': (member) => emit('PARTICIPANT_JOINED', member),
    'room:participant_left'({ userId, username }) {
      wpLog('participant_left', { userId, username });
      emit('PARTICIPANT_LEFT', { userId, username });
    },
    'room:chat': (message) => emit('CHAT_MESSAGE', message),
    'room:reaction': (reaction) => reaction.userId !== myUserId && emit('REACTION', reaction),
    'room:settings': (changed) => emit('SETTINGS_CHANGED', changed),
    'room:ready_state': (state) => state.userId && emit('READY_STATE', state),
    'room:present_state': (state) => state.userId && emit('PRESENT_STATE', state),
    'room:join_request': (request) => request.userId && room?.isHost && emit('JOIN_REQUEST', request),
    'room:host_disconnected'({ graceMs }) {
      wpLog('host_disconnected', { graceMs });
      emit('HOST_DISCONNECTED', { graceMs });
    },
    'room:host_reconnected': () => emit('HOST_RECONNECTED', undefined),
    'room:kicked'() {
      forgetRoom();
      emit('KICKED', undefined);
    },
  };

  return {
    ...playback.operations,
    on,
    connect: connection.connect,
    ensureConnected,
    setPlaybackActive: connection.setPlaybackActive,
    serverNow: serverClock.serverNow,
    serverTimeAt: serverClock.serverTimeAt,
    getMatchKey: () => matchKey,
    joinRoom,
    leaveRoom,

    /** Nothing of the former user goes on: the next one would chat and join under the old name. */
    setLocalUser(userId: string | null): void {
      if (userId === myUserId) return;
      if (room) leave();
      stopKnocking();
      currentActivity = null;
      connection.discard();
      myUserId = userId;
    },

    /**
     * Leaves the party that the user is in, and answers the code of the new room once it is joined. Null: the user stays
     * with a party on another device.
     */
    async createRoom(
      media: PartyMedia,
      { source, settings = DEFAULT_PARTY_SETTINGS }: { source?: PartySource; settings?: PartySettings } = {},
    ): Promise<string | null> {
      if (room) leaveRoom();
      const body = presentFields({
        mediaImdbId: media.imdbId,
        mediaType: media.type,
        mediaTitle: media.title,
        mediaSeason: media.season,
        mediaEpisode: media.episode,
        mediaPoster: media.poster,
        mediaVideoId: media.videoId,
        hostDurationSec: source?.durationSec,
        hostTags: source?.tags,
        settings,
      });
      const answer = await withSeat((takesSeat) =>
        api.post<CreatedRoom>('/watchparty/rooms', { ...body, ...(takesSeat && { takesSeat }) }),
      );
      if (!answer) return null;
      const created = answer.data.data;
      if (!created?.roomCode) throw new Error('Join failed');
      matchKey = created.matchKey || matchKey;
      return (await joinRoom(created.roomCode)) && created.roomCode;
    },

    cancelPendingJoin(): void {
      stopKnocking();
      send('room:leave');
    },

    async loadFriends(): Promise<FriendsLoadResult> {
      try {
        const [friends, requests] = await Promise.all([
          api.get<Friend[]>('/friends'),
          api.get<FriendRequest[]>('/friends/requests'),
        ]);
        return { friends: listOf(friends.data.data), requests: listOf(requests.data.data) };
      } catch (error) {
        console.warn('[WatchParty] Failed to load friends:', error instanceof Error ? error.message : 'unknown');
        return { friends: [], requests: [], error };
      }
    },

    async inviteFriend(targetUserId: string, roomCode: string, mediaTitle: string): Promise<InviteOutcome> {
      ensureConnected();
      if (!connection.hasSocket()) return inviteOutcome(null);
      return new Promise((resolve) => {
        const cancel = clock.after(ANSWER_TIMEOUT_MS, () => resolve(inviteOutcome(null)));
        send('watchparty:invite', { targetUserId, roomCode, mediaTitle }, (answer) => {
          cancel();
          resolve(inviteOutcome(localizeApiError(answer)));
        });
      });
    },

    /** Tells friends what the user is watching, until the answer is called. */
    broadcastActivity(activity: FriendActivity): Unsubscribe {
      currentActivity = activity;
      ensureConnected();
      send('activity:update', activity);
      return () => {
        // The screen that follows may have told of its own by now.
        if (currentActivity !== activity) return;
        currentActivity = null;
        send('activity:clear');
      };
    },

    sendChat: (text: string) => send('room:chat', { text }),
    emitReaction: (emote: string) => send('room:reaction', { emote }),
    /** In the lobby or at the film, and so to be waited for. */
    emitPresent: (present: boolean) => send('room:present', { present }),
    emitReady: (ready: boolean) => send('room:ready', { ready }),
    emitJoinDecision: (userId: string, approve: boolean) => send('room:join_decision', { userId, approve }),
    emitKick: (userId: string) => send('room:kick', { userId }),
    emitMatchReport(matchable: boolean, matched: boolean, reason?: MatchReason): void {
      wpLog('match_report', { matchable, matched, reason });
      send('room:match_report', { matchable, matched, ...(reason && { reason }) });
    },
  };
}
