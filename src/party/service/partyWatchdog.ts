import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { wpLog } from '../partyEvents';

const CHECK_MS = 5000;
/** A room that is there answers each keepalive, which is one in 25 s. */
const DEAD_PARTY_MS = 75_000;
/** A check that comes so late finds a device that has slept, or a hidden page whose clock ticks once a minute. */
const ASLEEP_MS = 30_000;

interface WatchdogServices {
  clock: Clock;
  monotonicNow(): number;
  isHost(): boolean;
  onDead(): void;
}

/** Notices when a guest has heard nothing of the party for so long that it must be gone. */
export function createPartyWatchdog({ clock, monotonicNow, isHost, onDead }: WatchdogServices) {
  const check = createTimer(clock);
  const seenEvents = new Set<string>();
  let lastReceivedAt = 0;
  let checkedAt = 0;

  return {
    start(): void {
      seenEvents.clear();
      lastReceivedAt = monotonicNow();
      checkedAt = lastReceivedAt;
      check.repeat(CHECK_MS, () => {
        const now = monotonicNow();
        // Whoever has slept could hear nothing. The party may well go on, and has yet to answer.
        if (now - checkedAt > ASLEEP_MS) lastReceivedAt = now;
        checkedAt = now;
        const silentMs = Math.round(now - lastReceivedAt);
        if (isHost() || silentMs < DEAD_PARTY_MS) return;
        wpLog('dead_party_detected', { silentMs });
        onDead();
      });
    },
    stop: check.cancel,
    noteRoomEvent(event: string): void {
      if (!seenEvents.has(event)) wpLog('room_event_first_seen', { event });
      seenEvents.add(event);
      lastReceivedAt = monotonicNow();
    },
  };
}
