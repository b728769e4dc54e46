import { numberOrNull } from '#/core/values/records';
import type { StartReason, WatchPartyRoom } from '../partyProtocol';

/** State of the party's synchronized start. Players stay paused while members are loading, and then until `startAt`. */
export type StartGate =
  | { kind: 'open' }
  /** Members are still loading. */
  | { kind: 'arming'; position: number; pending: readonly string[]; armUntil: number | null; waitingTooLong: boolean }
  /**
   * All start at `startAt`, on the backend's clock. `isReleased` is set once this device has started, which may be a
   * little before `startAt`.
   */
  | { kind: 'starting'; startAt: number; position: number; reason: StartReason; isReleased: boolean };

export type Arming = Extract<StartGate, { kind: 'arming' }>;
type Start = Extract<StartGate, { kind: 'starting' }>;

export const OPEN_GATE: StartGate = { kind: 'open' };

export const armingOf = (gate: StartGate): Arming | null => (gate.kind === 'arming' ? gate : null);

/** The host can start again while others still load. Each start has a different `armUntil`. */
export const isNewStart = (before: StartGate, gate: StartGate): boolean =>
  gate.kind === 'arming' && armingOf(before)?.armUntil !== gate.armUntil;

/** The announced start, until this device has begun to play. */
export const pendingStart = (gate: StartGate): Start | null =>
  gate.kind === 'starting' && !gate.isReleased ? gate : null;

const MISSED_AFTER_MS = 5000;

/** After a missed start, the device joins the running film instead. */
export const isStartMissed = ({ startAt }: Pick<Start, 'startAt'>, serverNow: number): boolean =>
  serverNow - startAt > MISSED_AFTER_MS;

export const isGateClosed = (gate: StartGate, serverNow: number): boolean =>
  gate.kind === 'arming' || (gate.kind === 'starting' && serverNow < gate.startAt);

export const asArray = <Item>(value: Item[] | undefined): Item[] => (Array.isArray(value) ? value : []);

/**
 * Returns the gate after joining or reconnecting, from the backend's data about the room. Keeps an announced start,
 * unless the data contains a newer one.
 */
export function gateAfterSnapshot(
  { arming, scheduledStart }: Pick<WatchPartyRoom, 'arming' | 'scheduledStart'>,
  gate: StartGate,
  serverNow: number,
): StartGate {
  if (typeof arming?.position === 'number') {
    const before = armingOf(gate);
    const armUntil = numberOrNull(arming.armUntil) ?? before?.armUntil ?? null;
    const waitingTooLong = before?.armUntil === armUntil && before.waitingTooLong;
    return { kind: 'arming', position: arming.position, pending: asArray(arming.pending), armUntil, waitingTooLong };
  }
  if (typeof scheduledStart?.startAt === 'number' && serverNow < scheduledStart.startAt) {
    const { startAt, position = 0 } = scheduledStart;
    return { kind: 'starting', startAt, position, reason: 'start', isReleased: false };
  }
  return gate.kind === 'arming' ? OPEN_GATE : gate;
}

export const partyStartReason = (value: unknown): StartReason =>
  value === 'resync' || value === 'resume' || value === 'seek' ? value : 'start';
