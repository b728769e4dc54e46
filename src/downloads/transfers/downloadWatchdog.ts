import type { Clock } from '#/core/clock';

const PREPARE_TIMEOUT_MS = 45_000;
const STALL_TIMEOUT_MS = 75_000;
const WATCHDOG_SWEEP_MS = 10_000;
const SILENCE_GRACE_MS = 8000;
/** Timers of hidden pages fire once a minute, so a longer gap between sweeps means that the device slept. */
const SLEEP_GAP_MS = 120_000;

type Flow = 'moving' | 'silent' | 'offline';

interface WatchdogEntry {
  hasBegun: boolean;
  lastBytes: number;
  lastProgressAt: number;
  flow: Flow;
  /** The engine reports that there is no internet connection. */
  isCutOff: boolean;
}

interface WatchdogVerdicts<Transfer> {
  stalled(transfer: Transfer, phase: 'prepare' | 'transfer'): void;
  flowChanged(transfer: Transfer, flow: Flow): void;
}

/** Detects transfers that don't start, or that stop receiving data. Time offline or asleep doesn't count. */
export function createDownloadWatchdog<Transfer>(clock: Clock, verdicts: WatchdogVerdicts<Transfer>) {
  const entries = new Map<Transfer, WatchdogEntry>();
  let offlineSince: number | null = null;
  let isScheduled = false;

  function leaveOut(since: number): void {
    for (const entry of entries.values()) entry.lastProgressAt += clock.now() - Math.max(since, entry.lastProgressAt);
  }

  function setFlow(transfer: Transfer, entry: WatchdogEntry, flow: Flow): void {
    if (entry.flow === flow) return;
    entry.flow = flow;
    verdicts.flowChanged(transfer, flow);
  }

  function sweep(): void {
    for (const [transfer, entry] of entries) {
      if (entry.isCutOff) continue;
      const idle = clock.now() - entry.lastProgressAt;
      if (offlineSince === null && idle > (entry.hasBegun ? STALL_TIMEOUT_MS : PREPARE_TIMEOUT_MS)) {
        entries.delete(transfer);
        verdicts.stalled(transfer, entry.hasBegun ? 'transfer' : 'prepare');
      } else if (idle > SILENCE_GRACE_MS) {
        setFlow(transfer, entry, offlineSince === null ? 'silent' : 'offline');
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
      entries.set(transfer, { hasBegun, lastBytes: 0, lastProgressAt: clock.now(), flow: 'moving', isCutOff: false });
      schedule();
    },
    begin(transfer: Transfer): void {
      const entry = entries.get(transfer);
      if (entry) Object.assign(entry, { hasBegun: true, lastProgressAt: clock.now() });
    },
    /** A lower count is progress too: a host without range requests restarts the file. */
    progress(transfer: Transfer, bytes: number): void {
      const entry = entries.get(transfer);
      if (!entry || bytes === entry.lastBytes) return;
      Object.assign(entry, { lastBytes: bytes, lastProgressAt: clock.now() });
      setFlow(transfer, entry, 'moving');
    },
    setCutOff(transfer: Transfer, isCutOff: boolean): void {
      const entry = entries.get(transfer);
      if (!entry) return;
      Object.assign(entry, { isCutOff, lastProgressAt: clock.now() });
      setFlow(transfer, entry, isCutOff ? 'offline' : 'moving');
    },
    clear: (transfer: Transfer): void => void entries.delete(transfer),
    setOnline(isOnline: boolean): void {
      if (!isOnline) offlineSince ??= clock.now();
      if (!isOnline || offlineSince === null) return;
      leaveOut(offlineSince);
      offlineSince = null;
      for (const [transfer, entry] of entries) if (!entry.isCutOff) setFlow(transfer, entry, 'moving');
    },
  };
}
