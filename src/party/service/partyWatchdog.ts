import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { wpLog } from '../partyEvents';

const CHECK_MS = 5000;
/** A party that sends nothing for this long counts as ended, since it hasn't responded to three keepalives. */
const DEAD_PARTY_MS = 75_000;
/** A check this late means that the device was asleep, or that the browser throttled a hidden page's timers. */
const ASLEEP_MS = 30_000;

interface WatchdogServices {
  clock: Clock;
  monotonicNow(): number;
  isHost(): boolean;
  onDead(): void;
}

/** Calls `onDead` when a guest has received nothing from the party for `DEAD_PARTY_MS`. */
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
        // A sleeping device receives nothing, so the time starts again.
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
