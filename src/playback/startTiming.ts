/** How a playback came about. */
type StartKind = 'first_play' | 'resume_scan' | 'resume_cached' | 'manual_pick';

interface StartMeasurement {
  kind: StartKind;
  /** From the tap to the first picture. */
  ms: number;
}

/** Measures how long someone waits for a film, from the tap on. A tap that led nowhere gives way to the next. */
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

/** What the report of a started playback says about it. */
export const startTimeFields = (measured: StartMeasurement | null): { startMs?: number; kind?: StartKind } =>
  measured ? { startMs: Math.round(measured.ms), kind: measured.kind } : {};
