import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { described, field, openTab, press } from './locators';
import { openSettings } from './settingsPage';

export const addonCards = (page: Page) => described(page, /, position \d/);

/** Starts from any tab and ends on Home. */
export async function addAddons(page: Page, ...manifestUrls: string[]): Promise<void> {
  await openSettings(page, 'Addons');
  await addonCards(page).first().waitFor();
  for (const link of manifestUrls) {
    const index = await addonCards(page).count();
    await field(page, 'Addon link').fill(link);
    await page.keyboard.press('Enter');
    await addonCards(page).nth(index).waitFor();
  }
  await press(page, 'Go back');
  await openTab(page, 'Home');
}

/** Replaces an account's add-ons, as another device would. */
export async function setAddons(account: AccountDevice, manifestUrls: readonly string[]): Promise<void> {
  const addons = await Promise.all(
    manifestUrls.map(async (manifestUrl) => {
      const manifest = await (await fetch(manifestUrl)).json();
      return { id: manifest.id, manifestUrl, manifest, enabled: true };
    }),
  );
  await account.request('PUT', '/sync/addons', { addons });
}

export async function accountWithAddons(backend: string, manifestUrls: readonly string[]): Promise<AccountDevice> {
  const account = await backendClient(backend).createAccount();
  await setAddons(account, manifestUrls);
  return account;
}
