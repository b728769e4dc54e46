import type { Page } from '@playwright/test';
import type { AccountDevice } from '../backend';
import type { World } from '../kinzo';
import { openTab } from './locators';

export const card = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^${name}( |$)`) });
export const rowCards = (page: Page, row: string) =>
  page
    .getByRole('group', { name: row })
    .getByRole('button', { name: /^(?!View )/ })
    .filter({ hasText: /./ });

interface SampleTitle {
  imdbId: string;
  type: string;
  title: string;
}

interface WatchedTitle extends SampleTitle {
  season?: number;
  episode?: number;
}

export async function sampleTitles(world: World, ...names: string[]): Promise<SampleTitle[]> {
  const { titles } = await (await fetch(`${world.samples}/library.json`)).json();
  return names.map((title) => {
    const { id, type } = titles.find(({ name }: { name: string }) => name === title);
    return { imdbId: id, type, title };
  });
}

/** Saves titles as another device would. */
export const saveTitles = (account: AccountDevice, titles: readonly SampleTitle[], profileId = account.profileId) =>
  account.request('POST', '/sync/library', {
    profileId,
    library: titles.map((title) => ({ ...title, addedAt: new Date().toISOString() })),
  });

export const watchPartOf = (
  account: AccountDevice,
  { imdbId, type, title, season = 1, episode = 1 }: WatchedTitle,
  seconds = 600,
) =>
  account.request('POST', '/user/history', {
    imdbId,
    title,
    mediaType: type,
    profileId: account.profileId,
    season,
    episode,
    currentTime: seconds,
    progressSeconds: seconds,
    durationSeconds: 2700,
    clientUpdatedAt: new Date().toISOString(),
  });

/** Removes a title through its card's menu, and confirms. */
export async function removeByMenu(page: Page, name: string | RegExp, action: string): Promise<void> {
  await page.getByRole('button', { name }).click({ button: 'right' });
  await page.getByRole('button', { name: action }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
}

export async function restartInLibrary(page: Page): Promise<void> {
  await page.goto('/');
  await openTab(page, 'Library');
  await page.getByRole('heading', { name: 'Saved' }).waitFor();
}

/** Starts and ends on Home. */
export async function saveFromHome(page: Page, name: string): Promise<void> {
  await card(page, name).first().click();
  await page.getByRole('button', { name: 'Add to Library' }).click();
  await page.getByRole('button', { name: 'Remove from Library' }).waitFor();
  await page.goBack();
}
