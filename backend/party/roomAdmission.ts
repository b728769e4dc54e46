import type { RoomJoinResponse, RoomRefusal } from '../../src/party/partyProtocol';
import { errorFields } from '../http/httpError';
import { createThrottle } from '../http/throttle';
import type { Message } from './partyMessages';
import type { Connection, Emit, TimerClock, UserDirectory } from './partyTypes';

const MAX_KNOCKS = 20;
const APPROVAL_TIMEOUT_MS = 60_000;

interface AdmissionServices {
  clock: TimerClock;
  users: UserDirectory;
  emitToHost: Emit;
}

/** Who may join a room: users admitted by the host, pending join requests ("knocks"), and removed users. */
export function createRoomAdmission(code: string, hostId: string, { clock, users, emitToHost }: AdmissionServices) {
  const knocks = new Map<string, { connection: Connection; cancel(): void }>();
  /** After three denials, a user can't ask again for a while. Requests that the host didn't decide are not counted. */
  const denials = createThrottle(clock, { limit: 3, windowMs: 3 * APPROVAL_TIMEOUT_MS });
  /** Users who may join without asking the host. */
  const admitted = new Set([hostId]);
  /**
   * Removed users, with the connection on which `room:kicked` was sent, if there was one. That connection may have been
   * dead, for example while a phone was switching networks. If the phone then rejoins automatically, it is rejected,
   * and `room:kicked` is sent on its new connection.
   */
  const removed = new Map<string, Connection | null>();

  function endKnock(userId: string): Connection | undefined {
    const knock = knocks.get(userId);
    if (!knock) return undefined;
    knock.cancel();
    knocks.delete(userId);
    return knock.connection;
  }

  function withdrawKnock(userId: string): void {
    if (endKnock(userId)) emitToHost('room:participant_left', { userId, username: '' });
  }

  const emitKnock = (userId: string) => emitToHost('room:join_request', { userId, ...users.describe(userId) });

  return {
    isAdmitted: (userId: string) => admitted.has(userId),
    admit(userId: string): void {
      admitted.add(userId);
      removed.delete(userId);
    },
    /** With `approveJoins`, the user then has to ask the host again before joining. */
    withdrawAdmission: (userId: string) => admitted.delete(userId),

    knock(connection: Connection): RoomJoinResponse {
      const { userId } = connection;
      denials.check(userId);
      endKnock(userId);
      if (knocks.size >= MAX_KNOCKS) return errorFields('tooManyPeopleAreWaitingTo');
      knocks.set(userId, { connection, cancel: clock.after(APPROVAL_TIMEOUT_MS, () => withdrawKnock(userId)) });
      emitKnock(userId);
      return { pendingApproval: true, approvalTimeoutMs: APPROVAL_TIMEOUT_MS };
    },
    withdrawKnock,
    lose(connection: Connection): void {
      if (knocks.get(connection.userId)?.connection === connection) withdrawKnock(connection.userId);
    },
    decide({ userId, approve }: Message<'room:join_decision'>): void {
      const waiting = endKnock(userId);
      if (waiting && approve) {
        admitted.add(userId);
        waiting.emit('room:join_approved', { code });
      } else if (waiting) {
        denials.count(userId);
        waiting.emit('room:join_denied');
      }
    },
    /** Sends the pending requests to a host who has just joined or reconnected. */
    emitKnocks(): void {
      for (const userId of knocks.keys()) emitKnock(userId);
    },
    /** Ends all pending requests, and returns their connections. */
    endKnocks: (): Connection[] => [...knocks.keys()].flatMap((userId) => endKnock(userId) ?? []),

    /** The user can ask to join again, unless they are blocked. */
    remove(userId: string, connection: Connection | null): void {
      admitted.delete(userId);
      connection?.emit('room:kicked');
      removed.set(userId, connection);
    },
    /** Rejects the first join of a removed user who may not know of the removal. */
    refuseRemoved(connection: Connection): RoomRefusal | undefined {
      const emittedOn = removed.get(connection.userId);
      removed.delete(connection.userId);
      if (emittedOn === undefined || emittedOn === connection) return undefined;
      connection.emit('room:kicked');
      return errorFields('youWereRemovedFromThisParty');
    },
    /**
     * Call this when a connection has closed without a timeout. The device is assumed to have received everything that
     * was sent on it, so a removal isn't sent again.
     */
    noteReceived(connection: Connection): void {
      if (removed.get(connection.userId) === connection) removed.delete(connection.userId);
    },
  };
}
