// What the app and the account backend tell each other about parties and friends.
// Positions and durations are seconds. Times are epoch milliseconds on the backend's clock.

export interface PartySettings {
  pauseMode: 'everyone' | 'host';
  friendsOnly: boolean;
  approveJoins: boolean;
  autoplayNext: boolean;
}

/** What the host tells of the source that it plays. Empty members are left out. */
export interface WireSource {
  matchToken?: string;
  /** At most 80 characters. */
  tags?: string;
  durationSec?: number;
}

export interface PartyMedia {
  /** The add-on's own id where no IMDb id is known. */
  imdbId: string;
  /** "movie" or "series". */
  type: string;
  title: string;
  season?: number | null | undefined;
  episode?: number | null | undefined;
  poster?: string | undefined;
  /** The add-on's video id, when it differs from `imdbId`. */
  videoId?: string | null | undefined;
}

export interface PartyAvatar {
  color: string;
  icon: string;
  image: string | null;
}

export interface PartyMember {
  userId: string;
  username: string;
  isHost: boolean;
  avatar: PartyAvatar;
  /** False while the member is offline, or neither in the lobby nor at the film: nobody waits for them. */
  present?: boolean;
}

export interface PartyPlaybackState {
  position: number;
  paused: boolean;
  ts: number;
}

export type RoomEvent = 'joined' | 'left' | 'unsent';

export interface WireChatMessage {
  id?: string;
  userId: string;
  username: string;
  text: string;
  ts?: number;
  /** ISO 8601, in place of `ts`. */
  timestamp?: string;
  /** Anything but "system" and "reaction" reads as "chat". */
  kind?: string;
  /** What a "system" message tells of the user, in the app's own words. For an event it doesn't know it shows `text`. */
  event?: RoomEvent;
}

export interface WatchPartyRoom {
  roomCode: string;
  isHost: boolean;
  /** Salts the match tokens of sources. When it is empty, the client keeps the key that it has. */
  matchKey?: string;
  media: PartyMedia;
  source?: WireSource;
  settings: Partial<PartySettings>;
  state: PartyPlaybackState | null;
  serverTs: number;
  participants: PartyMember[];
  readyUserIds: string[];
  /** Oldest first. */
  chatHistory: WireChatMessage[];
  /** There while the room waits for members to load. */
  arming?: { position: number; pending: string[]; armUntil?: number };
  scheduledStart?: { startAt: number; position: number };
  stalledUserIds: string[];
}

export interface RoomRefusal {
  error: string | { code: string };
  /** The app's own text for the error. */
  messageKey?: string;
  /** The account is in another party, which `takesSeat` would take it out of. */
  isSeatElsewhere?: boolean;
}

export type RoomJoinResponse =
  RoomRefusal | { pendingApproval: true; approvalTimeoutMs?: number } | { room: WatchPartyRoom };

export interface FriendActivity {
  imdbId: string;
  /** "movie" or "series". */
  mediaType: string;
  title: string;
  season?: number | undefined;
  episode?: number | undefined;
  episodeTitle?: string | undefined;
  poster?: string | undefined;
  profileId?: string | undefined;
  profileName?: string | undefined;
  /** The user sits in a party's lobby. */
  watchParty?: boolean;
  /** These two are added by the backend. */
  progressSeconds?: number;
  durationSeconds?: number;
}

export interface HostedParty {
  code: string;
  title: string;
  poster: string | null;
  mediaType: string;
  approvalRequired: boolean;
}

export interface Friend {
  userId: string;
  username: string;
  friendshipId: string;
  isOnline: boolean;
  activities: FriendActivity[];
  isWatching?: boolean;
  avatar?: PartyAvatar | null;
  lastActiveAt?: string | null;
  friendCode?: string;
  addedAt?: string;
  hostedParty?: HostedParty | null;
}

export interface FriendRequest {
  friendshipId: string;
  fromUserId: string;
  fromUsername: string;
  /** Without one it is pending. */
  status?: string;
  createdAt: string;
  avatar?: PartyAvatar | null;
}

export interface SentFriendRequest {
  friendshipId: string;
  toUserId: string;
  toUsername: string;
  createdAt: string;
  avatar?: PartyAvatar | null;
}

export interface BlockedUser {
  userId: string;
  username: string;
}

export interface CreatedRoom {
  roomCode: string;
  matchKey: string;
}

export interface InviteResponse {
  success: boolean;
  approvalRequired?: boolean;
  error?: string;
  messageKey?: string;
}

export type MatchReason = 'host_no_token' | 'no_candidates' | 'matched' | 'different_file';
export type StartReason = 'start' | 'resync' | 'resume' | 'seek';

/** Sent anew with every attempt to connect. */
export interface PartyHandshake {
  token: string;
  platform: 'mobile';
}

export interface PartyClientEvents {
  keepalive(): void;
  'room:join'(
    request: { code: string; caps: ['v3']; takesSeat?: boolean },
    respond: (response: RoomJoinResponse) => void,
  ): void;
  /** Without a payload it withdraws a request to join. */
  'room:leave'(room?: { code?: string }): void;
  'room:chat'(message: { text: string }): void;
  'room:sync'(sample: { position: number; paused: boolean; hostTs: number }): void;
  'room:play'(at: { position: number }): void;
  'room:pause'(at: { position: number }): void;
  'room:seek'(to: { position: number }): void;
  'room:media_change'(change: PartyMedia & { position: number; source?: WireSource }): void;
  'room:source_update'(update: { source: WireSource }): void;
  'room:start_at'(from: { position: number }): void;
  'room:force_start'(): void;
  /** Names the title that has loaded. */
  'room:playback_ready'(title?: Pick<PartyMedia, 'imdbId' | 'season' | 'episode'>): void;
  'room:present'(state: { present: boolean }): void;
  'room:stall'(stall: { stalled: boolean; position?: number }): void;
  'room:ready'(state: { ready: boolean }): void;
  'room:match_report'(report: { matchable: boolean; matched: boolean; reason?: MatchReason }): void;
  'room:reaction'(reaction: { emote: string }): void;
  'room:join_decision'(decision: { userId: string; approve: boolean }): void;
  'room:kick'(member: { userId: string }): void;
  'time:sync'(deviceTime: number, respond: (result: { serverTs: number }) => void): void;
  'activity:update'(activity: FriendActivity): void;
  'activity:clear'(): void;
  'watchparty:invite'(
    invite: { targetUserId: string; roomCode: string; mediaTitle: string },
    respond: (response: InviteResponse) => void,
  ): void;
}

export interface PartyServerEvents {
  'room:participant_joined'(member: PartyMember): void;
  'room:participant_left'(member: { userId: string; username: string }): void;
  /** `goesOn`: only this device is out of it. */
  'room:closed'(room: { code: string; reason: string; messageKey?: string; goesOn?: boolean }): void;
  /** `ts` stands in where `hostTs` is missing. */
  'room:sync'(sample: { position: number; paused: boolean; hostTs?: number; ts?: number }): void;
  'room:play'(at: { position: number; ts: number; userId: string }): void;
  'room:pause'(at: { position: number; ts: number; userId: string }): void;
  'room:seek'(to: { position: number; paused?: boolean; ts: number }): void;
  'room:media_change'(change: { media: PartyMedia; position: number; ts: number; source?: WireSource }): void;
  'room:source_update'(update: { source: WireSource }): void;
  /** Everyone loads at the position and waits. Each start has an `armUntil` of its own. */
  'room:arm'(gate: { position: number; pending: string[]; armUntil?: number }): void;
  'room:arm_state'(gate: { pending: string[]; waitingTooLong: boolean }): void;
  'room:start_at'(start: { startAt: number; position: number; reason: StartReason }): void;
  'room:settings'(changed: Partial<PartySettings>): void;
  /** The room holds while the list is not empty. */
  'room:stall_state'(stall: { userIds: string[]; timedOut: boolean; holdPosition?: number }): void;
  'room:ready_state'(state: { userId: string; ready: boolean }): void;
  'room:present_state'(state: { userId: string; present: boolean }): void;
  'room:reaction'(reaction: { userId: string; username: string; emote: string; ts: number }): void;
  'room:join_request'(request: { userId: string; username: string; avatar: PartyAvatar }): void;
  'room:join_approved'(room: { code: string }): void;
  'room:join_denied'(): void;
  'room:kicked'(): void;
  /** Answers a member's keepalive, so that a quiet room is not taken for a dead one. */
  'room:alive'(): void;
  'room:host_disconnected'(wait: { graceMs: number }): void;
  'room:host_reconnected'(): void;
  'room:chat'(message: WireChatMessage): void;
  'friend:presence'(presence: { online: string[] }): void;
  'friend:online'(friend: { userId: string }): void;
  'friend:offline'(friend: { userId: string }): void;
  'friend:activity_update'(update: { userId: string; activities: FriendActivity[] }): void;
  'friend:party_started'(start: { userId: string; party: HostedParty }): void;
  'friend:party_ended'(end: { userId: string; code: string }): void;
  'friend:request_received'(request: { fromUsername: string }): void;
  'friend:request_accepted'(friend: { username: string }): void;
  /** A friendship or a request has ended, or a friend shows more or less than before. */
  'friend:list_changed'(): void;
  'friend:invite_received'(invite: {
    roomCode: string;
    fromUserId: string;
    fromUsername: string;
    fromAvatar: PartyAvatar;
    mediaTitle: string;
    imdbId?: string | null;
    mediaType?: string | null;
    season?: number | null;
    episode?: number | null;
    poster?: string | null;
  }): void;
  'friend:invite_revoked'(invite: { roomCode: string }): void;
}
