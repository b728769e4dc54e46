import type { FriendActivity, PartyAvatar, PartyServerEvents } from '../../src/party/partyProtocol';
import type { Clock } from '../clock';

export type Emit = <Event extends keyof PartyServerEvents>(
  event: Event,
  ...payload: Parameters<PartyServerEvents[Event]>
) => void;

/** A device's party socket. */
export interface Connection {
  userId: string;
  /** The device's session, which stays the same when it reconnects. */
  sessionId: string;
  emit: Emit;
}

export interface TimerClock extends Clock {
  /** Calls `run` after `ms`. Returns a function that cancels this. */
  after(ms: number, run: () => void): () => void;
}

/** Account and friend data for watch parties. */
export interface UserDirectory {
  describe(userId: string): { username: string; avatar: PartyAvatar };
  friendsOf(userId: string): string[];
  /** Whether either of the two has blocked the other. */
  isBlocked(a: string, b: string): boolean;
  /** Whether the profile shows its activity. For an unknown `profileId`, whether all of the account's profiles do. */
  showsActivity(userId: string, profileId: string | null | undefined): boolean;
  progressOf(userId: string, activity: FriendActivity): Pick<FriendActivity, 'progressSeconds' | 'durationSeconds'>;
}
