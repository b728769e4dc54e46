import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { clamp } from '#/core/values/numbers';
import type { Unsubscribe } from '#/platform/subscription';

const COUNT_EVERY_MS = 10_000;
const CHECKPOINT_SECONDS = 30;
/** The longest time that one timer tick adds. Browsers may run the timers of a hidden page only once a minute. */
const MAX_COUNT_MS = 90_000;

interface Viewing {
  contentId: string;
  type: string | undefined;
  title: string;
  season: number | undefined;
  episode: number | undefined;
  profileId: string | undefined;
}

export interface InsightsSession {
  /** The same in every checkpoint of one viewing, so that the backend adds them up. */
  clientIdempotencyKey: string;
  mediaImdbId: string;
  mediaType: string;
  mediaTitle: string;
  season: number | null;
  episode: number | null;
  platform: 'android';
  startedAt: string;
  /** Since the previous checkpoint. */
  activeSeconds: number;
  endedAt?: string;
  completed?: boolean;
  profileId?: string;
}

interface WatchTimeServices {
  clock: Clock;
  getPaused(): boolean;
  onPageUnload(listener: () => void): Unsubscribe;
  send(checkpoint: InsightsSession): void;
}

/** Counts the seconds of playback and sends them in checkpoints. The returned function sends the last one. */
export function countWatchTime(
  viewing: Viewing,
  { clock, getPaused, onPageUnload, send }: WatchTimeServices,
): Unsubscribe {
  const { contentId, type, title, season, episode, profileId } = viewing;
  const key = [contentId, type, season, episode, profileId ?? 'null', clock.now()].join(':');
  const timer = createTimer(clock);
  let activeSeconds = 0;
  let mark = clock.now();

  function count() {
    const now = clock.now();
    // Clamped, since the computer may have slept for hours, and the system clock may be set back.
    if (!getPaused()) activeSeconds += Math.round(clamp(now - mark, 0, MAX_COUNT_MS) / 1000);
    mark = now;
  }

  function checkpoint(closing: boolean) {
    if (activeSeconds <= 0) return;
    send({
      clientIdempotencyKey: key,
      mediaImdbId: contentId,
      mediaType: type ?? 'movie',
      mediaTitle: title,
      season: season ?? null,
      episode: episode ?? null,
      platform: 'android',
      startedAt: new Date(mark - activeSeconds * 1000).toISOString(),
      activeSeconds,
      ...(closing && { endedAt: new Date(mark).toISOString(), completed: false }),
      ...(profileId && { profileId }),
    });
    activeSeconds = 0;
  }

  function tick() {
    count();
    if (activeSeconds >= CHECKPOINT_SECONDS) checkpoint(false);
    timer.start(COUNT_EVERY_MS, tick);
  }

  function close() {
    count();
    checkpoint(true);
  }

  timer.start(COUNT_EVERY_MS, tick);
  // Also sends the last checkpoint on a reload or closed tab, which doesn't unmount the screen. Counting continues,
  // since the browser may restore the page.
  const endListening = onPageUnload(close);
  return () => {
    timer.cancel();
    endListening();
    close();
  };
}
