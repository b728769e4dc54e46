import type { ApiClient } from '#/core/requests/apiClient';
import { asRecord, omitNullish, textOrNull } from '#/core/values/records';
import { localizeApiError } from '#/i18n/localizeApiError';
import { t } from '#/i18n/messages';
import { type PartySource, sanitizeWireSource } from '#/sources/partySource';
import { DEFAULT_PARTY_SETTINGS } from '../partyDefaults';
import { createPartyEvents, wpLog } from '../partyEvents';
import type { CreatedRoom, MatchReason, PartyMedia, PartySettings, WatchPartyRoom } from '../partyProtocol';
import { isRoomClosedForUs } from '../rules/partyExit';
import { asArray } from '../rules/startGate';
import { createPartyClock } from './partyClock';
import { type ConnectionServices, createPartyConnection } from './partyConnection';
import { createPartyFriends } from './partyFriends';
import { createPartyJoin } from './partyJoin';
import { createPartyPlayback } from './partyPlayback';
import type { ServerListeners } from './partySocket';
import { createPartyWatchdog } from './partyWatchdog';

interface PartyServices extends ConnectionServices {
  monotonicNow(): number;
  api: Pick<ApiClient, 'get' | 'post'>;
  /** Returns the title's public poster, or another one whose URL doesn't contain the user's key. */
  shareablePoster(title: Pick<PartyMedia, 'imdbId' | 'poster'>): string | undefined;
}

export type WatchPartyService = ReturnType<typeof createWatchPartyService>;

/** The client of the party socket. Keeps the current room and emits events through `on`. */
export function createWatchPartyService(services: PartyServices) {
  const { clock, monotonicNow, api, shareablePoster } = services;
  const { on, emit } = createPartyEvents();
  let room: { code: string; isHost: boolean } | null = null;
  let matchKey: string | null = null;
  let localUserId: string | null = null;
  /** The last value of `room:present`. */
  let isPresent = true;
  const isHost = () => room?.isHost ?? false;
  const myUserId = () => localUserId;
  const roomCode = () => room?.code ?? null;

  const connection = createPartyConnection(services, {
    isInParty: () => room !== null,
    onConnect() {
      emit('CONNECTION_STATE', { lost: false });
      serverClock.forgetSamples();
      serverClock.burst();
      if (room) rejoin(room.code);
      else joining.repeatPendingJoin();
      friends.resendActivity();
    },
    onDisconnect: () => room && emit('CONNECTION_STATE', { lost: true }),
    onEvent(event, payload) {
      if (event.startsWith('room:')) watchdog.noteRoomEvent(event);
      // Ignores events of a room that the user has just left.
      const listeners = room ? inRoom : always;
      if (Object.hasOwn(listeners, event)) listeners[event as keyof ServerListeners]?.(asRecord(payload) as never);
    },
  });
  const { send, ensureConnected } = connection;
  const friends = createPartyFriends({ clock, api, connection, emit, shareablePoster });
  const joining = createPartyJoin({ clock, connection, emit, myUserId, roomCode, enter });
  const serverClock = createPartyClock(services, connection);
  const watchdog = createPartyWatchdog({
    clock,
    monotonicNow,
    isHost,
    onDead: () => closeRoom(t('The party stopped responding.')),
  });
  const playback = createPartyPlayback({
    clock,
    monotonicNow,
    serverNow: serverClock.serverNow,
    send,
    isConnected: connection.isConnected,
    emit,
    isHost,
    myUserId,
    onArm: serverClock.burst,
    shareablePoster,
  });

  function forgetRoom(): void {
    playback.reset();
    watchdog.stop();
    serverClock.stopResync();
    room = null;
    matchKey = null;
  }

  function closeRoom(reason: string | undefined, goesOn = false): void {
    forgetRoom();
    emit('ROOM_CLOSED', { reason, goesOn });
  }

  function enter(snapshot: WatchPartyRoom, rejoin = false): void {
    if (!rejoin) playback.reset();
    room = { code: snapshot.roomCode, isHost: snapshot.isHost };
    matchKey = snapshot.matchKey || matchKey;
    serverClock.startResync();
    watchdog.start();
    serverClock.seed(snapshot.serverTs);
    serverClock.burst();
    playback.applySnapshot(snapshot);
    // The backend counts every member who joins or reconnects as present.
    if (!rejoin) isPresent = true;
    if (!isPresent) send('room:present', { present: false });
    // After a lost connection, an empty list matters too: playback may no longer be paused for stalled members.
    const userIds = asArray(snapshot.stalledUserIds);
    // The backend ignores stalls that are reported offline. `timedOut` gives the film a few seconds to load before the
    // player reports its stall again.
    if (rejoin || userIds.length > 0) playback.listeners['room:stall_state']?.({ userIds, timedOut: rejoin });
    emit('ROOM_JOINED', { ...snapshot, source: snapshot.source ? sanitizeWireSource(snapshot.source) : null, rejoin });
  }

  function rejoin(code: string): void {
    send('room:join', { code, caps: ['v3'] }, (response) => {
      if (room?.code === code && response && 'room' in response) enter(response.room, true);
    });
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
    ...friends.listeners,
    ...joining.listeners,
    'room:closed'({ code, reason: message, messageKey, goesOn }) {
      const reason = textOrNull(asRecord(localizeApiError({ message, messageKey })).message) ?? undefined;
      const [current, inParty] = [roomCode(), room !== null];
      if (isRoomClosedForUs({ closedCode: code, currentCode: current, inParty })) {
        wpLog('room_closed', { reason, code });
        closeRoom(reason, goesOn === true);
        return;
      }
      wpLog('room_closed_ignored', { code: code ?? null, current, inParty });
      if (!inParty) joining.noteRoomClosed(code);
    },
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
    'room:reaction': (reaction) => reaction.userId !== localUserId && emit('REACTION', reaction),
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
    ...friends.operations,
    on,
    connect: connection.connect,
    ensureConnected,
    setPlaybackActive: connection.setPlaybackActive,
    serverNow: serverClock.serverNow,
    serverTimeAt: serverClock.serverTimeAt,
    getMatchKey: () => matchKey,
    joinRoom: joining.joinRoom,
    cancelPendingJoin: joining.cancelPendingJoin,
    leaveRoom,

    /** Leaves the room and drops the connection, so that the next user doesn't chat or join as the previous one. */
    setLocalUser(userId: string | null): void {
      if (userId === localUserId) return;
      if (room) leave();
      joining.clearPendingJoin();
      friends.forgetActivity();
      connection.discard();
      localUserId = userId;
    },

    /**
     * Leaves the current party, then creates and joins a new room. Returns its code, or null if the user stays in a
     * party on another device.
     */
    async createRoom(
      media: PartyMedia,
      { source, settings = DEFAULT_PARTY_SETTINGS }: { source?: PartySource; settings?: PartySettings } = {},
    ): Promise<string | null> {
      if (room) leaveRoom();
      const body = omitNullish({
        mediaImdbId: media.imdbId,
        mediaType: media.type,
        mediaTitle: media.title,
        mediaSeason: media.season,
        mediaEpisode: media.episode,
        mediaPoster: shareablePoster(media),
        mediaVideoId: media.videoId,
        hostDurationSec: source?.durationSec,
        hostTags: source?.tags,
        settings,
      });
      const response = await joining.withSeat((takesSeat) =>
        api.post<CreatedRoom>('/watchparty/rooms', { ...body, ...(takesSeat && { takesSeat }) }),
      );
      if (!response) return null;
      const created = response.data.data;
      if (!created?.roomCode) throw new Error('Join failed');
      matchKey = created.matchKey || matchKey;
      return (await joining.joinRoom(created.roomCode)) && created.roomCode;
    },

    sendChat: (text: string) => send('room:chat', { text }),
    emitReaction: (emote: string) => send('room:reaction', { emote }),
    /** Whether the room waits for the user: in the lobby, and in the film unless there is nothing to play. */
    emitPresent(present: boolean): void {
      if (present !== isPresent) send('room:present', { present });
      isPresent = present;
    },
    emitReady: (ready: boolean) => send('room:ready', { ready }),
    emitJoinDecision: (userId: string, approve: boolean) => send('room:join_decision', { userId, approve }),
    emitKick: (userId: string) => send('room:kick', { userId }),
    emitMatchReport(matchable: boolean, matched: boolean, reason?: MatchReason): void {
      wpLog('match_report', { matchable, matched, reason });
      send('room:match_report', { matchable, matched, ...(reason && { reason }) });
    },
  };
}
