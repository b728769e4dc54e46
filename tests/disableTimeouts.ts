import type { BrowserContext, Page } from '@playwright/test';

/**
 * In pages opened from now on, timeouts of exactly this length never fire. This shows that a result doesn't depend on
 * the timeout, and keeps short-lived messages visible on a slow machine.
 */
export async function disableTimeouts(target: Page | BrowserContext, ms: number): Promise<void> {
  await target.addInitScript((held) => {
    const start = window.setTimeout.bind(window);
    const day = 86_400_000;
    window.setTimeout = ((run: TimerHandler, delay?: number, ...values: unknown[]) =>
      start(run, delay === held ? day : delay, ...values)) as typeof setTimeout;
  }, ms);
}
