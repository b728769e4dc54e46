import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { CLOCK_RESYNC_MS, CLOCK_SAMPLES, type ClockSample, clockOffsetFromSamples } from '../timing/serverTime';
import type { Send } from './partySocket';

const BURST_SPACING_MS = 250;
/** A page that is busy through one burst reads all its answers late, so the bursts before it still count. */
const KEPT_SAMPLES = 3 * CLOCK_SAMPLES;

/** The backend's time, kept as an offset from the monotonic clock so that the device's own may be wrong or jump. */
export function createPartyClock(
  { clock, monotonicNow }: { clock: Clock; monotonicNow(): number },
  connection: { send: Send; isConnected(): boolean },
) {
  const resync = createTimer(clock);
  let offset = clock.now() - monotonicNow();
  let samples: ClockSample[] = [];

  function syncServerTime(): void {
    // Sent offline it would wait for the next connection, and its late answer would take the place of a good sample.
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

  return {
    serverNow: () => monotonicNow() + offset,
    serverTimeAt: (monotonic: number) => monotonic + offset,
    /** A rough start, until an exchange has been timed. */
    seed(serverTs: unknown): void {
      if (typeof serverTs === 'number' && samples.length === 0) offset = serverTs - monotonicNow();
    },
    /** After a lost connection: the monotonic clock stands still while a device sleeps. */
    forgetSamples(): void {
      samples = [];
    },
    burst,
    /** As long as the user is in a room. */
    startResync: () => resync.repeat(CLOCK_RESYNC_MS, burst),
    stopResync: resync.cancel,
  };
}
