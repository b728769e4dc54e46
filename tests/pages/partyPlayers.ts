import type { Page } from '@playwright/test';
import { expect } from '../kinzo';
import { befriend, type Person, type Viewer } from '../twoPeople';
import { button } from './locators';
import { expectPlaying, openTitle } from './playerPage';
import { chooseSetting, openSettings } from './settingsPage';

// Test steps for a watch party of two people, and the distance between their playback positions.

const TIMEOUT = { timeout: 40_000 };

/** Starts and ends on Home. */
export async function chooseSecondEngine({ page }: Person): Promise<void> {
  await openSettings(page, 'Audio and video');
  await chooseSetting(page, 'Player engine', 'MPV');
  await page.getByRole('tab', { name: 'Home' }).click();
}

/** Starts on the title's page and ends in a lobby with host and guest. */
export async function inviteToParty(host: Viewer, guest: Viewer): Promise<void> {
  await button(host.page, /watch party/i).click();
  await button(host.page, 'Start party').click();
  await host.page.getByRole('tab', { name: /^Room/ }).click(TIMEOUT);
  await button(host.page, /\bInvite\b/).click(TIMEOUT);
  await guest.page.getByRole('alert').getByRole('button', { name: 'Join' }).click(TIMEOUT);
}

/** Starts with both on Home and ends in a lobby where everyone is ready. */
export async function meetInLobby(host: Viewer, guest: Viewer, title: string): Promise<void> {
  await befriend(host, guest);
  await openTitle(host.page, title);
  await inviteToParty(host, guest);
  await button(guest.page, 'Ready').click(TIMEOUT);
  await expect(host.page.getByText('Everyone is ready.')).toBeVisible(TIMEOUT);
}

export async function startParty(host: Viewer, guest: Viewer, title: string): Promise<void> {
  await meetInLobby(host, guest, title);
  await button(host.page, 'Start party').click();
}

export const expectAllPlaying = (...people: Viewer[]) => Promise.all(people.map(({ page }) => expectPlaying(page)));

/**
 * The playback position in ms, minus the current time while the film plays. This difference doesn't change during
 * playback, so two pages needn't be read at the same moment. Unaffected by a page's simulated clock.
 */
const timelineOf = (page: Page) =>
  page.locator('video').evaluate((video: HTMLVideoElement) => {
    const now = video.paused ? 0 : performance.timeOrigin + performance.now();
    return video.currentTime * 1000 - now;
  });

export async function measureDriftMs(one: Person, other: Person): Promise<number> {
  const [a, b] = await Promise.all([timelineOf(one.page), timelineOf(other.page)]);
  return Math.abs(a - b);
}
