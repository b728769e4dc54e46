import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import { clamp } from '#/core/values/numbers';
import type { Unsubscribe } from '#/platform/subscription';

const COUNT_EVERY_MS = 10_000;
const CHECKPOINT_SECONDS = 30;
/** A hidden page gets its timers as seldom as once a minute. */
const LONGEST_COUNT_MS = 90_000;

interface Viewing {
  contentId: string;
  type: string | undefined;
  title: string;
  season: number | undefined;
  episode: number | undefined;
  profileId: string | undefined;
}

export interface InsightsSession {
  /** The same in every checkpoint of one viewing. */
  clientIdempotencyKey: string;
  mediaImdbId: string;
  mediaType: string;
  mediaTitle: string;
  season: number | null;
  episode: number | null;
  platform: 'android';
  startedAt: string;
  /** Since the checkpoint before. */
  activeSeconds: number;
  endedAt?: string;
  completed?: boolean;
  profileId?: string;
}

interface WatchTimeServices {
  clock: Clock;
  getPaused(): boolean;
  onPageEnd(listener: () => void): Unsubscribe;
  send(checkpoint: InsightsSession): void;
}

/** Counts the seconds really spent watching and sends them on in checkpoints. The answer sends the closing one. */
export function startWatchTime(
  viewing: Viewing,
  { clock, getPaused, onPageEnd, send }: WatchTimeServices,
): Unsubscribe {
  const { contentId, type, title, season, episode, profileId } = viewing;
  const key = [contentId, type, season, episode, profileId ?? 'null', clock.now()].join(':');
  const timer = createTimer(clock);
  let activeSeconds = 0;
  let mark = clock.now();

  function count() {
    const now = clock.now();
    // A computer that slept with the film running wakes up hours later, and nobody watched those. A clock that is put
    // right may go back.
    if (!getPaused()) activeSeconds += Math.round(clamp(now - mark, 0, LONGEST_COUNT_MS) / 1000);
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
  // A reload or a closed tab ends no screen. The counting goes on, as the browser may bring the page back.
  const endListening = onPageEnd(close);
  return () => {
    timer.cancel();
    endListening();
    close();
  };
}
