import type { Page } from '@playwright/test';
import type { AccountDevice } from '../backend';
import { expect } from '../kinzo';
import { press } from './locators';

const standOnHome = (page: Page) =>
  expect(page.getByRole('tab', { name: 'Home', selected: true })).toBeVisible({ timeout: 40_000 });

export async function enterAsGuest(page: Page): Promise<void> {
  await page.goto('/');
  await press(page, 'Continue without account');
  await standOnHome(page);
}

/** Ends on Home. `profileName` is needed if the account has several profiles. */
export async function signIn(page: Page, { email, password }: AccountDevice, profileName?: string): Promise<void> {
  await page.goto('/');
  await page.getByRole('textbox', { name: 'Email', exact: true }).fill(email);
  await page.getByRole('textbox', { name: 'Password', exact: true }).fill(password);
  await press(page, 'Sign In');
  if (profileName) await page.getByRole('button', { name: new RegExp(`^Use ${profileName}(,|$)`) }).click();
  await standOnHome(page);
}

/** Simulates the return from another window that covered the page. */
export async function comeBack(page: Page): Promise<void> {
  await page.evaluate(() => {
    for (const value of ['hidden', 'visible']) {
      Object.defineProperty(document, 'visibilityState', { value, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }
  });
}
