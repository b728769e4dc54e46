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
/**
 * How often to check whether the device has slept. Until then, the host's positions have a wrong time, which moves the
 * guests.
 */
const SLEEP_CHECK_MS = 250;
const MIN_SLEEP_MS = 1000;

/** The backend's time, as an offset from the monotonic clock, since the device's clock may be wrong or jump. */
export function createPartyClock(
  { clock, monotonicNow }: { clock: Clock; monotonicNow(): number },
  connection: { send: Send; isConnected(): boolean },
) {
  const resync = createTimer(clock);
  const sleepCheck = createTimer(clock);
  const wallClockOffset = () => clock.now() - monotonicNow();
  let offset = wallClockOffset();
  let lastWallClockOffset = offset;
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

  /**
   * Requests the time again if the device has slept. The monotonic clock stops during sleep, so the samples are wrong, and
   * a short sleep doesn't end the connection.
   */
  function checkForSleep(): void {
    const before = lastWallClockOffset;
    lastWallClockOffset = wallClockOffset();
    if (Math.abs(lastWallClockOffset - before) < MIN_SLEEP_MS) return;
    samples = [];
    burst();
  }

  return {
    serverNow: () => monotonicNow() + offset,
    serverTimeAt: (monotonic: number) => monotonic + offset,
    /** Sets a rough offset on joining a room, for use until the backend has answered a time request. */
    seed(serverTs: unknown): void {
      if (typeof serverTs === 'number' && samples.length === 0) offset = serverTs - monotonicNow();
    },
    /** Called on every connection, since the device may have slept. */
    forgetSamples(): void {
      samples = [];
    },
    burst,
    /** While the user is in a room, repeats `burst`, also after each sleep. */
    startResync(): void {
      resync.repeat(CLOCK_RESYNC_MS, burst);
      sleepCheck.repeat(SLEEP_CHECK_MS, checkForSleep);
    },
    stopResync(): void {
      resync.cancel();
      sleepCheck.cancel();
    },
  };
}
