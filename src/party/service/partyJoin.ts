import type { Clock } from '#/core/clock';
import { ackErrorFields, describeFriendsFailure, friendsErrorText } from '#/core/reports/friendsFailures';
import { createTimer } from '#/core/timer';
import { asRecord, numberOrNull } from '#/core/values/records';
import { localizeApiError } from '#/i18n/localizeApiError';
import { t } from '#/i18n/messages';
import type { PartyEvents, SeatChoice } from '../partyEvents';
import type { PartyMedia, RoomJoinResponse, WatchPartyRoom } from '../partyProtocol';
import { isSameRoomCode } from '../rules/partyExit';
import { connectionError, type PartyConnection, RESPONSE_TIMEOUT_MS } from './partyConnection';
import type { ServerListeners } from './partySocket';

const APPROVAL_TIMEOUT_MS = 60_000;

type PartyJoinResult = { pendingApproval: true } | { pendingApproval?: undefined; media: PartyMedia };

interface JoinServices {
  clock: Clock;
  connection: PartyConnection;
  emit: PartyEvents['emit'];
  myUserId(): string | null;
  roomCode(): string | null;
  enter(room: WatchPartyRoom): void;
}

const isSeatElsewhere = (error: unknown): boolean =>
  [error, asRecord(asRecord(error).response).data].some((body) => asRecord(body).isSeatElsewhere === true);

/** Joins a room. The host may have to approve the user, and the user may have to leave a party on another device. */
export function createPartyJoin({ clock, connection, emit, myUserId, roomCode, enter }: JoinServices) {
  const { send } = connection;
  const approval = createTimer(clock);
  const runningJoins = new Map<string, Promise<PartyJoinResult | null>>();
  /** Code of the room whose host must approve the user. */
  let pendingJoinCode: string | null = null;

  function setPendingJoin(code: string | null): void {
    if (code === pendingJoinCode) return;
    pendingJoinCode = code;
    emit('JOIN_PENDING', { code });
  }

  function clearPendingJoin(): void {
    approval.cancel();
    setPendingJoin(null);
  }

  /** Whether an event about room `code` concerns the pending request. Without a code, it does. */
  const isPending = (code: string | undefined): boolean =>
    pendingJoinCode !== null && (!code || isSameRoomCode(code, pendingJoinCode));

  function deny(reason?: string): void {
    clearPendingJoin();
    emit('JOIN_DENIED', reason ? { reason } : {});
  }

  function readJoinResponse(code: string, response: RoomJoinResponse): PartyJoinResult | Error {
    const body = asRecord(localizeApiError(response));
    const { error, isSeatElsewhere, pendingApproval, approvalTimeoutMs, room } = body;
    if (!isSeatElsewhere) emit('JOIN_RESPONSE', { code });
    if (pendingApproval === true) {
      setPendingJoin(code);
      const waitMs = numberOrNull(approvalTimeoutMs) ?? APPROVAL_TIMEOUT_MS;
      approval.start(waitMs, () => deny(t("The host didn't respond to your request")));
      return { pendingApproval };
    }
    if (room && 'room' in response) {
      clearPendingJoin();
      enter(response.room);
      return { media: response.room.media };
    }
    // A request to join another room stays pending.
    if (code === pendingJoinCode) clearPendingJoin();
    const fields = ackErrorFields(error);
    const message = fields.serverError ?? fields.serverCode ?? 'Join failed';
    return Object.assign(new Error(message), { ...fields, isSeatElsewhere });
  }

  async function join(code: string, takesSeat?: true): Promise<PartyJoinResult> {
    const userIdBefore = myUserId();
    await connection.whenConnected();
    return new Promise((resolve, reject) => {
      let isLate = false;
      const cancel = clock.after(RESPONSE_TIMEOUT_MS, () => {
        isLate = true;
        if (roomCode() !== code && userIdBefore === myUserId()) {
          // Also withdraws a pending request to join another room.
          clearPendingJoin();
          send('room:leave', { code });
        }
        reject(connectionError('Connection timeout'));
      });
      // The callback enters the room synchronously, since the room's events are ignored until then.
      send('room:join', { code, caps: ['v3'], ...(takesSeat && { takesSeat }) }, (response) => {
        if (isLate || userIdBefore !== myUserId()) return;
        cancel();
        const result = readJoinResponse(code, response);
        if (result instanceof Error) reject(result);
        else resolve(result);
      });
    });
  }

  /**
   * Runs a request that puts the account into a party. An account can be in only one: if it is in another party on
   * another device, the user is asked, and the request is repeated with `takesSeat`. Returns null if the user stays in
   * the other party.
   */
  async function withSeat<Result>(run: (takesSeat?: true) => Promise<Result>): Promise<Result | null> {
    const userIdBefore = myUserId();
    try {
      return await run();
    } catch (error) {
      if (!isSeatElsewhere(error)) throw error;
      const choice = await new Promise<SeatChoice>((resolve) => emit('SEAT_TAKEN', { respond: resolve }));
      if (choice === 'refused') throw error;
      return choice === 'continueHere' && userIdBefore === myUserId() ? run(true) : null;
    }
  }

  const listeners: ServerListeners = {
    'room:join_approved'({ code }) {
      // The user may have cancelled the request in the meantime.
      if (!isPending(code)) return;
      clearPendingJoin();
      if (code) emit('JOIN_APPROVED', { code });
    },
    'room:join_denied': () => deny(),
  };

  return {
    listeners,
    withSeat,
    clearPendingJoin,

    /** Parallel calls for the same code share one request. Returns null if the user stays in another party. */
    joinRoom(typed: string): Promise<PartyJoinResult | null> {
      const code = typed.toUpperCase();
      const running =
        runningJoins.get(code) ??
        withSeat((takesSeat) => join(code, takesSeat)).finally(() => runningJoins.delete(code));
      runningJoins.set(code, running);
      return running;
    },

    cancelPendingJoin(): void {
      clearPendingJoin();
      send('room:leave');
    },

    /** Asks to join again after a lost connection, since the backend withdraws the request when the connection ends. */
    repeatPendingJoin(): void {
      const code = pendingJoinCode;
      if (!code) return;
      send('room:join', { code, caps: ['v3'] }, (response) => {
        if (roomCode() !== null || pendingJoinCode !== code) return;
        const result = readJoinResponse(code, response);
        if (result instanceof Error) deny(friendsErrorText(describeFriendsFailure(result), ''));
        else if (!result.pendingApproval) emit('JOIN_APPROVED', { code });
      });
    },

    /** Called when a room closes while the user is in none. Ends a pending request to join it. */
    noteRoomClosed(code: string | undefined): void {
      if (isPending(code)) deny(t('That party has ended'));
    },
  };
}
