import type { RoomJoinResponse, RoomRefusal } from '../../src/party/partyProtocol';
import { wordsOf } from '../http/refusal';
import { createThrottle } from '../http/throttle';
import type { Message } from './partyMessages';
import type { Connection, Emit, People, TimerClock } from './partyTypes';

const MOST_KNOCKS = 20;
const APPROVAL_TIMEOUT_MS = 60_000;

interface AdmissionServices {
  clock: TimerClock;
  people: People;
  emitToHost: Emit;
}

/** Who may come into a room: whom the host has let in, who still waits for the host's answer, and who was removed. */
export function createRoomAdmission(code: string, hostId: string, { clock, people, emitToHost }: AdmissionServices) {
  const knocks = new Map<string, { connection: Connection; cancel(): void }>();
  /** Who is denied by mistake can ask again at once. A knock that ends without an answer, as a lost line does, is free. */
  const denials = createThrottle(clock, { limit: 3, windowMs: 3 * APPROVAL_TIMEOUT_MS });
  /** Those who come in without asking the host. */
  const admitted = new Set([hostId]);
  /**
   * Who was removed, and the connection on which they were told, if there was one. It may have been dead: a guest whose
   * phone changes from Wi-Fi to mobile while the host removes them never hears of it, and the phone joins again by
   * itself. It is then told on its new connection, and gets no seat.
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

  const emitKnock = (userId: string) => emitToHost('room:join_request', { userId, ...people.describe(userId) });

  return {
    isAdmitted: (userId: string) => admitted.has(userId),
    admit(userId: string): void {
      admitted.add(userId);
      removed.delete(userId);
    },
    /** They ask the host like anybody else. */
    withdrawAdmission: (userId: string) => admitted.delete(userId),

    knock(connection: Connection): RoomJoinResponse {
      const { userId } = connection;
      denials.check(userId);
      endKnock(userId);
      if (knocks.size >= MOST_KNOCKS) return wordsOf('tooManyPeopleAreWaitingTo');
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
    /** For a host who has just come in or come back. */
    emitKnocks(): void {
      for (const userId of knocks.keys()) emitKnock(userId);
    },
    /** Answers whom the room's end leaves waiting. */
    endKnocks: (): Connection[] => [...knocks.keys()].flatMap((userId) => endKnock(userId) ?? []),

    /** They may come back like anybody else. A block keeps them out. */
    remove(userId: string, connection: Connection | null): void {
      admitted.delete(userId);
      connection?.emit('room:kicked');
      removed.set(userId, connection);
    },
    /** Refuses once whoever may not have heard of their removal. */
    refuseRemoved(connection: Connection): RoomRefusal | undefined {
      const emittedOn = removed.get(connection.userId);
      removed.delete(connection.userId);
      if (emittedOn === undefined || emittedOn === connection) return undefined;
      connection.emit('room:kicked');
      return wordsOf('youWereRemovedFromThisParty');
    },
    /** The device has closed the connection itself, and so has heard all that was told on it. */
    noteReceived(connection: Connection): void {
      if (removed.get(connection.userId) === connection) removed.delete(connection.userId);
    },
  };
}
