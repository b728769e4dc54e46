import type { BrowserContext, Page } from '@playwright/test';

/**
 * In pages opened from now on, timers of exactly this length never run out. What happens all the same was not the
 * clock's doing, and what lasts only so long stays for a slow machine to see.
 */
export async function holdTimers(place: Page | BrowserContext, ms: number): Promise<void> {
  await place.addInitScript((held) => {
    const start = window.setTimeout.bind(window);
    const day = 86_400_000;
    window.setTimeout = ((run: TimerHandler, delay?: number, ...values: unknown[]) =>
      start(run, delay === held ? day : delay, ...values)) as typeof setTimeout;
  }, ms);
}
