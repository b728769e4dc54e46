import type { Page } from '@playwright/test';

/** The card above the rows, which says "Sign In" to a guest. */
export const accountCard = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^${name} `) });

/** A row that can be pressed, by its label; its value and second line follow in its name. */
export const settingsRow = (page: Page, label: string) =>
  page.getByRole('button', { name: new RegExp(`^${label}(,|$)`) });

/** From any tab: opens Settings at its list, and presses these rows one after another. */
export async function openSettings(page: Page, ...labels: string[]): Promise<void> {
  await page.getByRole('tab', { name: /^Settings/ }).click();
  const back = page.getByRole('button', { name: /^Back to / });
  await back.or(page.getByRole('heading', { name: 'Settings', exact: true })).waitFor();
  while (await back.isVisible()) await back.click();
  for (const label of labels) await settingsRow(page, label).click();
}

/** Picks an option in the sheet that a row opens. */
export async function chooseSetting(page: Page, label: string, option: string): Promise<void> {
  await settingsRow(page, label).click();
  await page.getByRole('radio', { name: new RegExp(`^${option}`) }).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
}

/** The tab bar's icon of the open tab, whose colour is the theme's own. */
export const themeAccent = (page: Page) => page.locator('[role="tab"][aria-selected="true"] svg').last();
