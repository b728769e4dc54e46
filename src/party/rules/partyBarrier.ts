import type { StartReason, WatchPartyRoom } from '../partyProtocol';

interface GateFacts {
  armed: boolean;
  scheduledStartAt: number | null;
  serverNow: number;
}

type BarrierSnapshot =
  | { kind: 'hold'; position: number; pending: string[] }
  | { kind: 'countdown'; startAt: number; position: number }
  | { kind: 'clear' }
  | { kind: 'unchanged' };

export const listOf = <Item>(value: Item[] | undefined): Item[] => (Array.isArray(value) ? value : []);

export const inStartGate = ({ armed, scheduledStartAt, serverNow }: GateFacts): boolean =>
  armed || (scheduledStartAt !== null && serverNow < scheduledStartAt);

/** A room's snapshot can close the gate, and open one that is stale here. It never cancels a start that lies ahead. */
export function resolveBarrierSnapshot(
  { arming, scheduledStart }: Pick<WatchPartyRoom, 'arming' | 'scheduledStart'>,
  { armed, scheduledStartAt, serverNow }: GateFacts,
): BarrierSnapshot {
  if (typeof arming?.position === 'number') {
    return { kind: 'hold', position: arming.position, pending: listOf(arming.pending) };
  }
  if (typeof scheduledStart?.startAt === 'number' && serverNow < scheduledStart.startAt) {
    return { kind: 'countdown', startAt: scheduledStart.startAt, position: scheduledStart.position ?? 0 };
  }
  const isStale = scheduledStartAt === null ? armed : serverNow >= scheduledStartAt;
  return { kind: isStale ? 'clear' : 'unchanged' };
}

export const partyStartReason = (value: unknown): StartReason =>
  value === 'resync' || value === 'resume' || value === 'seek' ? value : 'start';
