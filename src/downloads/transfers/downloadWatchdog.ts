import type { Clock } from '#/core/clock';

const PREPARE_TIMEOUT_MS = 45_000;
const STALL_TIMEOUT_MS = 75_000;
const WATCHDOG_SWEEP_MS = 10_000;
const OFFLINE_GRACE_MS = 8000;
/** A hidden page's timers run once a minute. A longer gap between sweeps means that the device slept. */
const SLEEP_GAP_MS = 120_000;

interface WatchdogEntry {
  hasBegun: boolean;
  lastBytes: number;
  lastProgressAt: number;
  isWaiting: boolean;
}

interface WatchdogVerdicts<Transfer> {
  stalled(transfer: Transfer, phase: 'prepare' | 'transfer'): void;
  waitingForConnection(transfer: Transfer, isWaiting: boolean): void;
}

/** Finds transfers that never begin or stop growing. Time spent offline or asleep is not held against them. */
export function createDownloadWatchdog<Transfer>(clock: Clock, verdicts: WatchdogVerdicts<Transfer>) {
  const entries = new Map<Transfer, WatchdogEntry>();
  let offlineSince: number | null = null;
  let isScheduled = false;

  function leaveOut(since: number): void {
    for (const entry of entries.values()) entry.lastProgressAt += clock.now() - Math.max(since, entry.lastProgressAt);
  }

  function setWaiting(transfer: Transfer, entry: WatchdogEntry, isWaiting: boolean): void {
    if (entry.isWaiting === isWaiting) return;
    entry.isWaiting = isWaiting;
    verdicts.waitingForConnection(transfer, isWaiting);
  }

  function sweep(): void {
    for (const [transfer, entry] of entries) {
      const idle = clock.now() - entry.lastProgressAt;
      if (offlineSince !== null) {
        if (idle > OFFLINE_GRACE_MS) setWaiting(transfer, entry, true);
      } else if (idle > (entry.hasBegun ? STALL_TIMEOUT_MS : PREPARE_TIMEOUT_MS)) {
        entries.delete(transfer);
        verdicts.stalled(transfer, entry.hasBegun ? 'transfer' : 'prepare');
      }
    }
  }

  function schedule(): void {
    if (isScheduled || entries.size === 0) return;
    isScheduled = true;
    const since = clock.now();
    clock.after(WATCHDOG_SWEEP_MS, () => {
      isScheduled = false;
      if (offlineSince === null && clock.now() - since > SLEEP_GAP_MS) leaveOut(since);
      sweep();
      schedule();
    });
  }

  return {
    watch(transfer: Transfer, hasBegun: boolean): void {
      entries.set(transfer, { hasBegun, lastBytes: 0, lastProgressAt: clock.now(), isWaiting: false });
      schedule();
    },
    begin(transfer: Transfer): void {
      const entry = entries.get(transfer);
      if (entry) Object.assign(entry, { hasBegun: true, lastProgressAt: clock.now() });
    },
    /** A lower count is progress too: a host that knows no ranges sends the file again from its start. */
    progress(transfer: Transfer, bytes: number): void {
      const entry = entries.get(transfer);
      if (!entry || bytes === entry.lastBytes) return;
      Object.assign(entry, { lastBytes: bytes, lastProgressAt: clock.now() });
      setWaiting(transfer, entry, false);
    },
    clear: (transfer: Transfer): void => void entries.delete(transfer),
    setOnline(isOnline: boolean): void {
      if (!isOnline) offlineSince ??= clock.now();
      if (!isOnline || offlineSince === null) return;
      leaveOut(offlineSince);
      offlineSince = null;
      for (const [transfer, entry] of entries) setWaiting(transfer, entry, false);
    },
  };
}
