import { createStore } from 'zustand/vanilla';
import { abortSignalWhile } from '#/core/abortSignalWhile';
import type { Clock } from '#/core/clock';
import { describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import { randomText } from '#/core/values/randomText';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import type { HostSourceInfo, PartySource } from '#/sources/partySource';
import { readFriendsSnapshot, writeFriendsSnapshot } from './friendsCache/friendsSnapshot';
import type { EventPayload, SeatChoice } from './partyEvents';
import type { PartyMedia } from './partyProtocol';
import {
  type ExitOutcome,
  isFilmOver,
  isSameRoomCode,
  type RecentParty,
  recentPartyAfterExit,
} from './rules/partyExit';
import { asArray, isNewStart } from './rules/startGate';
import type { WatchPartyService } from './service/partyService';
import {
  type FriendNotice,
  type FriendsState,
  withActivities,
  withFriends,
  withHostedParty,
  withInvite,
  withOffline,
  withOnline,
  withoutAnswered,
} from './state/friendsState';
import { createHostSourcePublisher } from './state/hostSourcePublisher';
import { LOCAL_ID_PREFIX, MAX_MESSAGE_LENGTH, normalizeChat, withMessage, withServerMessage } from './state/partyChat';
import {
  endedNotice,
  joinablePosition,
  NO_ROOM,
  type PartyEndedNotice,
  type PartyScreen,
  type RoomState,
  stateAfterJoin,
  withoutUser,
  withReady,
  withSettings,
  withUser,
} from './state/roomState';

export const REACTION_SHOWN_MS = 4000;
const MAX_REACTIONS = 41;

/** Service methods that the store exposes unchanged. */
const FORWARDED = [
  'createRoom',
  'joinRoom',
  'cancelPendingJoin',
  'leaveRoom',
  'emitPlay',
  'emitPause',
  'emitSeek',
  'emitStartAt',
  'forceStart',
  'releaseStart',
  'emitMatchReport',
  'emitPresent',
  'serverNow',
  'inviteFriend',
  'broadcastActivity',
] as const;

type Forwarded = Pick<WatchPartyService, (typeof FORWARDED)[number]>;

export interface WatchPartyState extends RoomState, FriendsState, Forwarded {
  /** Whether an open player shows `partyEndedNotice`. Otherwise, a dialog does. */
  playerHandlesNotices: boolean;
  recentParty: RecentParty | null;
  /** Code of the room whose host must approve the user. */
  pendingJoinCode: string | null;
  /** Not dismissed yet, oldest first. */
  friendNotices: FriendNotice[];

  guestCanControl(): boolean;
  setChatDraft(text: string): void;
  sendChat(text: string): void;
  emitReaction(emote: string): void;
  markChatRead(): void;
  emitReady(ready: boolean): void;
  emitJoinDecision(userId: string, approve: boolean): void;
  emitKick(userId: string): void;
  emitMediaChange(media: PartyMedia, position: number, info?: HostSourceInfo): void;
  emitSourceUpdate(info: HostSourceInfo): void;
  emitHostDuration(seconds: number): void;
  loadFriends(): Promise<{ error?: unknown }>;
  acceptInvite(roomCode: string): Promise<void>;
  dismissInvite(id: string): void;
  dismissFriendNotice(id: string): void;
  setScreen(screen: PartyScreen): void;
  /** Current position of the party's film. Null before its start and after its end. */
  getFilmPosition(): number | null;
  clearRecentParty(): void;
  setPartyEndedNotice(notice: PartyEndedNotice | null): void;
  setPlayerHandlesNotices(handles: boolean): void;
}

interface PartyStoreServices {
  service: WatchPartyService;
  clock: Clock;
  openLobby(): void;
  /** `signal` closes an outdated message. */
  showMessage(title: string, message: string, signal?: AbortSignal): void;
  showPartyEnded(notice: PartyEndedNotice): void;
  /** The account is in another party. Asks whether to leave that one and continue here. */
  askToContinueHere(respond: (choice: SeatChoice) => void): void;
  /** Asks a host who has left the film whether to end the party. */
  askToEnd(): void;
  /** Tells a member outside the lobby and the film that the party starts. `signal` closes an outdated notice. */
  showPartyStarting(title: string, signal: AbortSignal): void;
}

export function createWatchPartyStore(services: PartyStoreServices) {
  const { service, clock, openLobby, showMessage, showPartyEnded } = services;
  const publisher = createHostSourcePublisher(service.emitSourceUpdate);
  let user: { id: string; username: string } | null = null;
  /** The title that this host chose last. */
  let hostMedia: PartyMedia | undefined;
  let localMessages = 0;
  let hasBeenConnected = false;
  let friendEventCount = 0;
  /** Counts the starts of a film. A new start closes the notice about the previous one. */
  let starts = 0;

  const store = createStore<WatchPartyState>((set, get) => ({
    ...NO_ROOM,
    ...withFriends([], []),
    ...(Object.fromEntries(FORWARDED.map((name) => [name, service[name]])) as Forwarded),
    pendingInvites: [],
    friendNotices: [],
    playerHandlesNotices: false,
    recentParty: null,
    pendingJoinCode: null,

    createRoom(media, options) {
      hostMedia = media;
      return service.createRoom(media, options);
    },
    emitStartAt(position) {
      set({ hasLeftStart: false });
      service.emitStartAt(position);
    },
    guestCanControl: () => get().settings.pauseMode === 'everyone',

    setChatDraft: (chatDraft) => set({ chatDraft }),
    sendChat(typed) {
      const text = typed.trim().slice(0, MAX_MESSAGE_LENGTH).trim();
      if (!text || !user) return;
      service.sendChat(text);
      localMessages += 1;
      const echo = { id: LOCAL_ID_PREFIX + localMessages, userId: user.id, username: user.username, text };
      set({ chatMessages: withMessage(get().chatMessages, normalizeChat(echo, clock.now())), chatDraft: '' });
    },
    emitReaction(emote) {
      service.emitReaction(emote);
      if (user) showReaction({ userId: user.id, username: user.username || t('You'), emote, ts: clock.now() });
    },
    markChatRead: () => set({ readIds: new Set(get().chatMessages.map(({ id }) => id)) }),
    emitReady(ready) {
      if (user) set({ readyUserIds: withReady(get().readyUserIds, user.id, ready) });
      service.emitReady(ready);
    },
    emitJoinDecision(userId, approve) {
      service.emitJoinDecision(userId, approve);
      const { pendingJoinRequests } = get();
      const request = pendingJoinRequests.find((waiting) => waiting.userId === userId);
      set({
        pendingJoinRequests: withoutUser(pendingJoinRequests, userId),
        joinDecision: request ? { ...request, approve } : null,
      });
    },
    emitKick(userId) {
      service.emitKick(userId);
      set({ participants: withoutUser(get().participants, userId) });
    },

    emitMediaChange(media, position, info) {
      hostMedia = media;
      const hostSource = info ? publisher.recordMediaChange(service.getMatchKey(), info) : null;
      // The backend notifies only the guests. Without this, the host's lobby would show the previous title.
      set({ media, ...(hostSource && { hostSource }) });
      service.emitMediaChange(media, position, hostSource);
    },
    emitSourceUpdate: (info) => takeSource(publisher.pick(service.getMatchKey(), info)),
    emitHostDuration(seconds) {
      const hostSource = publisher.duration(seconds, get().hostSource);
      if (hostSource) set({ hostSource });
    },

    async loadFriends() {
      const userIdBefore = user?.id;
      const noticesBefore = get().friendNotices;
      const eventCountBefore = friendEventCount;
      let result = await service.loadFriends();
      // Friend events that arrived during the request may be newer than its response.
      if (friendEventCount !== eventCountBefore) result = await service.loadFriends();
      const { friends, requests, error } = result;
      if (error) return { error };
      if (userIdBefore !== user?.id) return {};
      const friendNotices = withoutAnswered(get().friendNotices, noticesBefore, requests);
      set({ ...withFriends(friends, requests), friendNotices });
      writeFriendsSnapshot(userIdBefore, { friends, requests });
      return {};
    },
    async acceptInvite(roomCode) {
      try {
        const result = await service.joinRoom(roomCode);
        if (!result) return;
        if (!result.pendingApproval) return openLobby();
        const isWaiting = ({ pendingJoinCode }: WatchPartyState) => pendingJoinCode !== null;
        const signal = abortSignalWhile(store, isWaiting);
        showMessage(t('Asked to join'), t('Waiting for the host to let you in.'), signal);
      } catch (error) {
        showJoinFailure(error);
      }
    },
    dismissInvite: (id) => set({ pendingInvites: get().pendingInvites.filter((invite) => invite.id !== id) }),
    dismissFriendNotice: (id) => set({ friendNotices: get().friendNotices.filter((notice) => notice.id !== id) }),

    setScreen(screen) {
      const before = get().screen;
      if (!get().isInParty || screen === before) return;
      set({ screen, joinedInProgressAt: screen === 'lobby' ? get().getFilmPosition() : null });
      service.emitPresent(screen !== 'elsewhere');
      if (!get().isHost || before !== 'film' || screen !== 'elsewhere') return;
      set({ hasLeftStart: get().gate.kind === 'arming' });
      services.askToEnd();
    },
    getFilmPosition: () => joinablePosition(service.getInitialState(), get().hostSource, service.serverNow()),
    clearRecentParty: () => set({ recentParty: null }),
    setPartyEndedNotice: (notice) => notifyEnded(notice),
    setPlayerHandlesNotices(playerHandlesNotices) {
      set({ playerHandlesNotices });
      notifyEnded(get().partyEndedNotice);
    },
  }));
  const { setState: set, getState: get } = store;

  /**
   * Stores the host's new source. If the film is over, also forgets its position: without a duration from the new
   * source, the film would no longer count as over, and the next start would begin at its end.
   */
  function takeSource(hostSource: PartySource): void {
    const position = joinablePosition(service.getInitialState(), null, service.serverNow());
    if (position !== null && isFilmOver(position, get().hostSource?.durationSec)) service.forgetFilm();
    set({ hostSource });
  }

  const showJoinFailure = (error: unknown) =>
    showMessage(
      t('Could not join'),
      friendsErrorText(describeFriendsFailure(error), t('That party could not be joined.')),
    );

  function notifyEnded(notice: PartyEndedNotice | null): void {
    const { playerHandlesNotices } = get();
    set({ partyEndedNotice: playerHandlesNotices ? notice : null });
    if (notice && !playerHandlesNotices) showPartyEnded(notice);
  }

  function showReaction({ userId, username, emote, ts = clock.now() }: EventPayload<'room:reaction'>): void {
    const id = `${userId}-${ts}-${randomText(5)}`;
    const line = normalizeChat({ id: `rx-${id}`, userId, username, text: emote, ts, kind: 'reaction' }, ts);
    set({
      reactions: [...get().reactions, { id, userId, username, emote, ts }].slice(-MAX_REACTIONS),
      chatMessages: withMessage(get().chatMessages, line),
    });
    clock.after(REACTION_SHOWN_MS, () => set({ reactions: get().reactions.filter((shown) => shown.id !== id) }));
  }

  function exit(outcome: ExitOutcome, wasHost = false): Pick<PartyEndedNotice, 'screen'> {
    const { roomCode: code, media, screen } = get();
    const recentParty = recentPartyAfterExit({ outcome, code, media, wasHost, now: clock.now() });
    publisher.reset();
    set({ ...NO_ROOM, ...(code && { recentParty }) });
    return { screen };
  }

  /** Guests get a public poster. The host's own also goes into their history. */
  const withOwnPoster = (media: PartyMedia): PartyMedia =>
    media.imdbId === hostMedia?.imdbId ? { ...media, poster: hostMedia.poster } : media;

  function listenToRoom({ on } = service): Unsubscribe[] {
    return [
      on('ROOM_JOINED', (room) => {
        if (!room.rejoin) publisher.reset();
        const hostSource = room.isHost ? publisher.rejoined(room.source) : room.source;
        set({
          ...stateAfterJoin(get(), room, service.serverNow()),
          ...(room.isHost && room.media && { media: withOwnPoster(room.media) }),
          hostSource,
          matchKey: service.getMatchKey(),
        });
      }),
      // Without a response, the invite stays, so that the user can try again.
      on('JOIN_RESPONSE', ({ code }) => get().dismissInvite(code)),
      on('SEAT_TAKEN', ({ respond }) => services.askToContinueHere(respond)),
      on('JOIN_PENDING', ({ code }) => set({ pendingJoinCode: code })),
      on('ROOM_LEFT', ({ wasHost }) => void exit('left', wasHost)),
      on('ROOM_CLOSED', ({ reason, goesOn }) =>
        notifyEnded({ ...endedNotice(reason, goesOn), ...exit(goesOn ? 'left' : 'ended') }),
      ),
      on('KICKED', () => {
        notifyEnded({
          ...exit('kicked'),
          title: t('Removed from the party'),
          message: t('The host removed you from the watch party. Your place in what you were watching is saved.'),
        });
      }),
      on('PARTICIPANT_JOINED', (member) => set({ participants: withUser(get().participants, member) })),
      on('PARTICIPANT_LEFT', ({ userId }) =>
        set(({ participants, readyUserIds, pendingJoinRequests }) => ({
          participants: withoutUser(participants, userId),
          readyUserIds: withReady(readyUserIds, userId, false),
          pendingJoinRequests: withoutUser(pendingJoinRequests, userId),
        })),
      ),
      on('CHAT_MESSAGE', (message) =>
        set({ chatMessages: withServerMessage(get().chatMessages, normalizeChat(message, clock.now()), user?.id) }),
      ),
      on('REACTION', showReaction),
      on('MEDIA_CHANGE', ({ media, source }) => set({ ...(media && { media }), hostSource: source })),
      on('SOURCE_UPDATE', takeSource),
      on('SETTINGS_CHANGED', (changed) => set({ settings: withSettings(get().settings, changed) })),
      on('HOST_DISCONNECTED', () => set({ hostConnected: false })),
      on('HOST_RECONNECTED', () => set({ hostConnected: true })),
      on('CONNECTION_STATE', ({ lost }) => {
        set({ connectionLost: lost });
        // Friend events were missed while the connection was lost.
        if (!lost && hasBeenConnected) void get().loadFriends();
        hasBeenConnected ||= !lost;
      }),
      on('READY_STATE', ({ userId, ready }) => set({ readyUserIds: withReady(get().readyUserIds, userId, ready) })),
      on('PRESENT_STATE', ({ userId, present }) =>
        set({
          participants: get().participants.map((member) =>
            member.userId === userId ? { ...member, present } : member,
          ),
        }),
      ),
      on('GATE', (gate) => {
        const { gate: before, screen, isInParty, media } = get();
        const begins = isNewStart(before, gate);
        if (begins) starts += 1;
        set({ gate, ...(gate.kind !== 'arming' && { hasLeftStart: false }) });
        if (!begins || !isInParty || screen !== 'elsewhere') return;
        const own = starts;
        const isNews = (room: RoomState) => room.isInParty && room.screen === 'elsewhere' && starts === own;
        services.showPartyStarting(media?.title ?? '', abortSignalWhile(store, isNews));
      }),
      // Updates the position at which a member in the lobby would join the running film.
      on('SYNC', () => {
        if (get().screen === 'lobby') set({ joinedInProgressAt: get().getFilmPosition() });
      }),
      on('JOIN_REQUEST', (request) => set({ pendingJoinRequests: withUser(get().pendingJoinRequests, request) })),
      on('JOIN_APPROVED', ({ code }) =>
        service.joinRoom(code).then((result) => result && openLobby(), showJoinFailure),
      ),
      on('JOIN_DENIED', ({ reason }) =>
        showMessage(t('Not admitted'), reason || t('The host did not let you into the party.')),
      ),
    ];
  }

  function addFriendNotice(news: Omit<FriendNotice, 'id'>): void {
    set({ friendNotices: [...get().friendNotices, { id: randomText(8), ...news }] });
    void get().loadFriends();
  }

  function applyFriendEvent(change: Partial<WatchPartyState>): void {
    friendEventCount += 1;
    set(change);
  }

  function listenToFriends({ on } = service): Unsubscribe[] {
    return [
      on('FRIEND_PRESENCE', ({ online }) => applyFriendEvent(withOnline(get(), asArray(online)))),
      on('FRIEND_ONLINE', ({ userId }) => applyFriendEvent(withOnline(get(), [userId]))),
      on('FRIEND_OFFLINE', ({ userId }) => applyFriendEvent(withOffline(get(), userId, clock.now()))),
      on('FRIEND_ACTIVITY', ({ userId, activities }) => applyFriendEvent(withActivities(get(), userId, activities))),
      on('FRIEND_PARTY_STARTED', ({ userId, party }) => applyFriendEvent(withHostedParty(get(), userId, party))),
      on('FRIEND_PARTY_ENDED', ({ userId, code }) => {
        const { recentParty } = get();
        const wasRecent = code && recentParty && isSameRoomCode(code, recentParty.code);
        applyFriendEvent({ ...withHostedParty(get(), userId, null), ...(wasRecent && { recentParty: null }) });
      }),
      on('FRIEND_REQUEST', ({ fromUsername }) =>
        addFriendNotice({
          title: t('Friend Request'),
          message: t('{fromUsername} sent you a friend request', { fromUsername }),
          requestedBy: fromUsername,
        }),
      ),
      on('FRIEND_ACCEPTED', ({ username }) =>
        addFriendNotice({
          title: t('Friend Accepted'),
          message: t('{username} accepted your friend request', { username }),
        }),
      ),
      on('FRIENDS_CHANGED', () => get().loadFriends()),
      // Ignores invites to the current room, which the backend sends after a lost connection.
      on('PARTY_INVITE', (invite) => {
        if (invite.roomCode !== get().roomCode) set(withInvite(get(), invite, clock.now()));
      }),
      on('PARTY_INVITE_REVOKED', ({ roomCode }) => get().dismissInvite(roomCode)),
    ];
  }

  return {
    store,

    setUser(next: typeof user): void {
      const isOther = next?.id !== user?.id;
      user = next;
      if (!isOther) return;
      service.setLocalUser(next?.id ?? null);
      const { friends = [], requests = [] } = readFriendsSnapshot(next?.id) ?? {};
      set({
        ...withFriends(friends, requests),
        pendingInvites: [],
        friendNotices: [],
        recentParty: null,
        partyEndedNotice: null,
      });
    },

    connect(): Unsubscribe {
      const ends = [...listenToRoom(), ...listenToFriends()];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
