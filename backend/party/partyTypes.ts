import type { FriendActivity, PartyAvatar, PartyServerEvents } from '../../src/party/partyProtocol';
import type { Clock } from '../clock';

export type Emit = <Event extends keyof PartyServerEvents>(
  event: Event,
  ...payload: Parameters<PartyServerEvents[Event]>
) => void;

/** One device's party socket. */
export interface Connection {
  userId: string;
  /** The device's sign-in. It stays the same when the device comes back with another socket. */
  sessionId: string;
  emit: Emit;
}

export interface TimerClock extends Clock {
  /** Runs it once, unless the answer is called before. */
  after(ms: number, run: () => void): () => void;
}

/** What parties need to know of accounts and their friends. */
export interface People {
  describe(userId: string): { username: string; avatar: PartyAvatar };
  friendsOf(userId: string): string[];
  /** Whichever of the two has blocked the other. */
  isBlocked(a: string, b: string): boolean;
  /** Without a profile of the account: whether all of them do. */
  showsActivity(userId: string, profileId: string | null | undefined): boolean;
  progressOf(userId: string, activity: FriendActivity): Pick<FriendActivity, 'progressSeconds' | 'durationSeconds'>;
}
