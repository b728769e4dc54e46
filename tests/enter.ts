import type { Page } from '@playwright/test';
import type { AccountDevice } from './backend';
import { expect } from './kinzo';

const onHome = (page: Page) => expect(page.getByRole('tab', { name: 'Home', selected: true })).toBeVisible();

export async function enterAsGuest(page: Page): Promise<void> {
  await page.goto('/');
  await page.getByRole('button', { name: 'Continue without account' }).click();
  await onHome(page);
}

/** With one profile the account's app opens on Home; `profile` names the one to choose among several. */
export async function signIn(page: Page, account: AccountDevice, profile?: string): Promise<void> {
  await page.goto('/');
  await page.getByRole('textbox', { name: 'Email' }).fill(account.email);
  await page.getByRole('textbox', { name: 'Password' }).fill(account.password);
  await page.getByRole('button', { name: 'Sign In', exact: true }).click();
  if (profile) await page.getByRole('button', { name: `Use ${profile}` }).click();
  await onHome(page);
}

/** The app with one more screen over Home. */
export const openOverHome = (page: Page, route: string) => page.goto(`/dev.html?page=app&route=${route}`);
