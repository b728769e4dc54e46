import type { Page } from '@playwright/test';
import type { AccountDevice } from './backend';
import { expect } from './kinzo';

export async function enterAsGuest(page: Page): Promise<void> {
  await page.goto('/dev.html?page=account');
  await page.getByRole('button', { name: 'Continue without account' }).click();
  await expect(page.getByRole('heading', { name: 'Guest' })).toBeVisible();
  await page.goto('/');
}

/** With the one profile of the account, or with the one whose id is given. */
export async function signIn(page: Page, { email, password, user }: AccountDevice, profileId = ''): Promise<void> {
  await page.goto('/dev.html?page=account');
  await page.getByLabel('E-mail').fill(email);
  await page.getByLabel('Password').fill(password);
  await page.getByRole('button', { name: 'Sign in' }).click();
  await expect(page.getByRole('heading', { name: user.username })).toBeVisible();
  if (profileId) {
    await page.goto(`/dev.html?page=account&profile=${profileId}`);
    await expect(page.getByText('The account has told its settings')).toBeVisible();
  }
  await page.goto('/');
}
