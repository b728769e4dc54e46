import { numberOrNull } from '#/core/values/records';
import type { StartReason, WatchPartyRoom } from '../partyProtocol';

/** What keeps the players of a room from playing on their own. */
export type StartGate =
  | { kind: 'open' }
  /** Somebody still loads. */
  | { kind: 'arming'; position: number; pending: readonly string[]; armUntil: number | null; waitingTooLong: boolean }
  /** All start at `startAt`, on the backend's clock. A player that needs a moment is released a little before that. */
  | { kind: 'starting'; startAt: number; position: number; reason: StartReason; isReleased: boolean };

export type Arming = Extract<StartGate, { kind: 'arming' }>;
type Start = Extract<StartGate, { kind: 'starting' }>;

export const OPEN_GATE: StartGate = { kind: 'open' };

export const armingOf = (gate: StartGate): Arming | null => (gate.kind === 'arming' ? gate : null);

/** The host may start anew while the others still load. Each start has an `armUntil` of its own. */
export const isNewStart = (before: StartGate, gate: StartGate): boolean =>
  gate.kind === 'arming' && armingOf(before)?.armUntil !== gate.armUntil;

/** The start that this device has still to make. */
export const dueStart = (gate: StartGate): Start | null => (gate.kind === 'starting' && !gate.isReleased ? gate : null);

const MISSED_AFTER_MS = 5000;

/** Whoever comes so late joins a film that runs. */
export const isStartMissed = ({ startAt }: Pick<Start, 'startAt'>, serverNow: number): boolean =>
  serverNow - startAt > MISSED_AFTER_MS;

export const isGateClosed = (gate: StartGate, serverNow: number): boolean =>
  gate.kind === 'arming' || (gate.kind === 'starting' && serverNow < gate.startAt);

export const listOf = <Item>(value: Item[] | undefined): Item[] => (Array.isArray(value) ? value : []);

/** A room's snapshot tells whether somebody still loads. It never cancels a start that was announced. */
export function gateAfterSnapshot(
  { arming, scheduledStart }: Pick<WatchPartyRoom, 'arming' | 'scheduledStart'>,
  gate: StartGate,
  serverNow: number,
): StartGate {
  if (typeof arming?.position === 'number') {
    const before = armingOf(gate);
    const armUntil = numberOrNull(arming.armUntil) ?? before?.armUntil ?? null;
    const waitingTooLong = before?.armUntil === armUntil && before.waitingTooLong;
    return { kind: 'arming', position: arming.position, pending: listOf(arming.pending), armUntil, waitingTooLong };
  }
  if (typeof scheduledStart?.startAt === 'number' && serverNow < scheduledStart.startAt) {
    const { startAt, position = 0 } = scheduledStart;
    return { kind: 'starting', startAt, position, reason: 'start', isReleased: false };
  }
  return gate.kind === 'arming' ? OPEN_GATE : gate;
}

export const partyStartReason = (value: unknown): StartReason =>
  value === 'resync' || value === 'resume' || value === 'seek' ? value : 'start';
