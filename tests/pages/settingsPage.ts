import type { Page } from '@playwright/test';

/** The account card, which a guest sees as "Sign In". */
export const accountCard = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^${name} `) });

/** A row's accessible name starts with its label, followed by its value and description. */
export const settingsRow = (page: Page, label: string) =>
  page.getByRole('button', { name: new RegExp(`^${label}(,|$)`) });

/** Opens Settings from any tab, then presses these rows in order. */
export async function openSettings(page: Page, ...labels: string[]): Promise<void> {
  await page.getByRole('tab', { name: /^Settings/ }).click();
  const back = page.getByRole('button', { name: /^Back to / });
  await back.or(page.getByRole('heading', { name: 'Settings', exact: true })).waitFor();
  while (await back.isVisible()) await back.click();
  for (const label of labels) await settingsRow(page, label).click();
}

/** Picks an option in the sheet of a row. */
export async function chooseSetting(page: Page, label: string, option: string): Promise<void> {
  await settingsRow(page, label).click();
  await page.getByRole('radio', { name: new RegExp(`^${option}`) }).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
}

/** The icon of the selected tab, which has the theme's accent colour. */
export const themeAccent = (page: Page) => page.locator('[role="tab"][aria-selected="true"] svg').last();
