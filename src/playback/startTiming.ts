type StartKind = 'first_play' | 'resume_scan' | 'resume_cached' | 'manual_pick';

interface StartMeasurement {
  kind: StartKind;
  /** From the tap to the first frame. */
  ms: number;
}

/** Measures the time from tapping a title to its first frame. A new tap replaces a pending one. */
class StartTiming {
  private pending: { kind: StartKind; startMs: number } | null = null;

  /** `startMs` is wall-clock time, as is `now` below. */
  tap(kind: StartKind, startMs: number): void {
    this.pending = { kind, startMs };
  }

  firstFrame(now: number): StartMeasurement | null {
    const { pending } = this;
    this.pending = null;
    return pending && now >= pending.startMs ? { kind: pending.kind, ms: now - pending.startMs } : null;
  }
}

export const startTiming = new StartTiming();

export const startTimeFields = (measured: StartMeasurement | null): { startMs?: number; kind?: StartKind } =>
  measured ? { startMs: Math.round(measured.ms), kind: measured.kind } : {};
