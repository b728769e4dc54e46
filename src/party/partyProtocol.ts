// Messages between the app and the backend about parties and friends. Positions and durations are in seconds, times in
// epoch milliseconds on the backend's clock.

import type { WireSource } from '#/sources/partySource';

export interface PartySettings {
  pauseMode: 'everyone' | 'host';
  friendsOnly: boolean;
  approveJoins: boolean;
  autoplayNext: boolean;
}

export interface PartyMedia {
  /** The add-on's own id if there is no IMDb id. */
  imdbId: string;
  /** "movie" or "series". */
  type: string;
  title: string;
  season?: number | null;
  episode?: number | null;
  poster?: string;
  /** The add-on's video id, when it differs from `imdbId`. */
  videoId?: string | null;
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
  /** False while the member is offline, or in neither the lobby nor the film. The room doesn't wait for them. */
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
  /** ISO 8601, instead of `ts`. */
  timestamp?: string;
  /** Any other value than "system" or "reaction" means "chat". */
  kind?: string;
  /** For a "system" message, the event that the app describes in its own text. An unknown event shows `text`. */
  event?: RoomEvent;
}

export interface WatchPartyRoom {
  roomCode: string;
  isHost: boolean;
  /** The room's key for computing `matchToken`. If it is empty, the client keeps its current key. */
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
  /** Set while the room waits for members to load. */
  arming?: { position: number; pending: string[]; armUntil?: number };
  scheduledStart?: { startAt: number; position: number };
  stalledUserIds: string[];
}

export interface RoomRefusal {
  error: string | { code: string };
  /** Key of the app's own text for the error. */
  messageKey?: string;
  /** The account is in another party. It leaves that one if the request is repeated with `takesSeat`. */
  isSeatElsewhere?: boolean;
}

export type RoomJoinResponse =
  RoomRefusal | { pendingApproval: true; approvalTimeoutMs?: number } | { room: WatchPartyRoom };

export interface FriendActivity {
  imdbId: string;
  /** "movie" or "series". */
  mediaType: string;
  title: string;
  season?: number;
  episode?: number;
  episodeTitle?: string;
  poster?: string;
  profileId?: string;
  profileName?: string;
  /** Whether the user is in a party's lobby. */
  watchParty?: boolean;
  /** Set by the backend, like `durationSeconds`. */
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
  /** Undefined means pending. */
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

/** Sent with every connection attempt. */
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
  /** Without a payload, withdraws a request to join. */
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
  /** `title` is the one that has loaded. */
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

/** The host's `room:sync`, `room:seek`, `room:media_change` and `room:source_update` are forwarded only to guests. */
export interface PartyServerEvents {
  'room:participant_joined'(member: PartyMember): void;
  'room:participant_left'(member: { userId: string; username: string }): void;
  /** `goesOn`: the party continues without this device. */
  'room:closed'(room: { code: string; reason: string; messageKey?: string; goesOn?: boolean }): void;
  /** The host was at `position` at the time `hostTs`, or `ts` if that is missing. */
  'room:sync'(sample: { position: number; paused: boolean; hostTs?: number; ts?: number }): void;
  'room:play'(at: { position: number; ts: number; userId: string }): void;
  'room:pause'(at: { position: number; ts: number; userId: string }): void;
  'room:seek'(to: { position: number; paused?: boolean; ts: number }): void;
  'room:media_change'(change: { media: PartyMedia; position: number; ts: number; source?: WireSource }): void;
  'room:source_update'(update: { source: WireSource }): void;
  /** All members load the film at `position`, at most until `armUntil`. Each start has a different `armUntil`. */
  'room:arm'(gate: { position: number; pending: string[]; armUntil?: number }): void;
  'room:arm_state'(gate: { pending: string[]; waitingTooLong: boolean }): void;
  'room:start_at'(start: { startAt: number; position: number; reason: StartReason }): void;
  'room:settings'(changed: Partial<PartySettings>): void;
  /** Playback is paused for everyone until `userIds` is empty. */
  'room:stall_state'(stall: { userIds: string[]; timedOut: boolean; holdPosition?: number }): void;
  'room:ready_state'(state: { userId: string; ready: boolean }): void;
  'room:present_state'(state: { userId: string; present: boolean }): void;
  'room:reaction'(reaction: { userId: string; username: string; emote: string; ts: number }): void;
  'room:join_request'(request: { userId: string; username: string; avatar: PartyAvatar }): void;
  'room:join_approved'(room: { code: string }): void;
  'room:join_denied'(): void;
  'room:kicked'(): void;
  /** Response to a member's keepalive, which shows that a quiet room still exists. */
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
  /** The user's friends or friend requests have changed, or a friend's privacy settings. */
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
