import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { CLOCK_RESYNC_MS, CLOCK_SAMPLES, type ClockSample, clockOffsetFromSamples } from '../timing/serverTime';
import type { Send } from './partySocket';

const BURST_SPACING_MS = 250;
/**
 * The time is requested `CLOCK_SAMPLES` times in a row (a burst). Results of earlier bursts are kept too, since a busy
 * page may read all responses of one burst late.
 */
const KEPT_SAMPLES = 3 * CLOCK_SAMPLES;
/** The device's own clock may also be adjusted, which changes it by less than this. */
const SLEPT_MS = 1000;

/** The backend's time, as an offset from the monotonic clock, since the device's clock may be wrong or jump. */
export function createPartyClock(
  { clock, monotonicNow }: { clock: Clock; monotonicNow(): number },
  connection: { send: Send; isConnected(): boolean },
) {
  const resync = createTimer(clock);
  const ownOffset = () => clock.now() - monotonicNow();
  let offset = ownOffset();
  let lastOwnOffset = offset;
  let samples: ClockSample[] = [];

  function syncServerTime(): void {
    // An offline request would wait for the next connection, and its late response would replace a good sample.
    if (!connection.isConnected()) return;
    const send = monotonicNow();
    connection.send('time:sync', clock.now(), (result) => {
      if (typeof result?.serverTs !== 'number') return;
      samples = [...samples, { send, recv: monotonicNow(), serverTs: result.serverTs }].slice(-KEPT_SAMPLES);
      offset = clockOffsetFromSamples(samples) ?? offset;
    });
  }

  function burst(): void {
    for (let index = 0; index < CLOCK_SAMPLES; index++) clock.after(index * BURST_SPACING_MS, syncServerTime);
  }

  function serverNow(): number {
    const before = lastOwnOffset;
    lastOwnOffset = ownOffset();
    // The device has slept without losing its connection, which stopped only its monotonic clock.
    if (Math.abs(lastOwnOffset - before) > SLEPT_MS) {
      samples = [];
      burst();
    }
    return monotonicNow() + offset;
  }

  return {
    serverNow,
    serverTimeAt: (monotonic: number) => monotonic + offset,
    /** Sets a rough offset on joining a room, for use until the backend has answered a time request. */
    seed(serverTs: unknown): void {
      if (typeof serverTs === 'number' && samples.length === 0) offset = serverTs - monotonicNow();
    },
    /** Called on every connection: if the device slept, its monotonic clock stopped, and the samples are wrong. */
    forgetSamples(): void {
      samples = [];
    },
    burst,
    /** Repeats `burst` while the user is in a room. */
    startResync: () => resync.repeat(CLOCK_RESYNC_MS, burst),
    stopResync: resync.cancel,
  };
}
