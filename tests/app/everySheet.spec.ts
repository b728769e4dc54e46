import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { signIn } from '../pages/enter';
import { sampleTitles, saveTitles } from '../pages/libraryPage';
import { openTab, press } from '../pages/locators';
import { openTitle } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';

// A viewport so low that nearly everything scrolls.
test.use({ viewport: { width: 915, height: 412 } });

/** Opens sheets, dialogs, menus and screens that no other journey checks. Each function works from any tab. */
const OPENERS: Record<string, (page: Page) => Promise<void>> = {
  theme: (page) => openSettings(page, 'General', 'Theme'),
  'rows on Home': (page) => openSettings(page, 'General', 'Rows on Home'),
  'app icon': (page) => openSettings(page, 'General', 'App icon'),
  'options of a setting': (page) => openSettings(page, 'Playback', 'Max file size'),
  badges: (page) => openSettings(page, 'Playback', 'Custom badges'),
  'look of subtitles': (page) => openSettings(page, 'Subtitles', 'Subtitle appearance'),
  PIN: (page) => openSettings(page, 'Account', 'Parental PIN'),
  question: (page) => openSettings(page, 'Account', 'Sign out'),
  licenses: (page) => openSettings(page, 'About', 'Open-source licenses'),
  'addon menu': async (page) => {
    await openSettings(page, 'Addons');
    await press(page, 'More addon actions');
  },
  friends: async (page) => {
    await openTab(page, 'Home');
    await press(page, 'Friends');
  },
  dropdown: async (page) => {
    await openTab(page, 'Discover');
    await page.getByRole('combobox', { name: 'All genres' }).click();
  },
  export: async (page) => {
    await openTab(page, 'Library');
    await press(page, 'Export library');
  },
  'title menu': async (page) => {
    await openTab(page, 'Home');
    await openTitle(page, 'Kingdom of Embers');
    await press(page, 'More title actions');
  },
  party: async (page) => {
    await openTab(page, 'Home');
    await openTitle(page, 'Kingdom of Embers');
    await press(page, 'Start a Watch Party');
  },
};

test('axe reports no violations on any sheet, dialog or menu', async ({ page, world }) => {
  test.slow();
  const account = await backendClient(world.backend).createAccount();
  await saveTitles(account, await sampleTitles(world, 'The Quiet Machine'));
  await signIn(page, account);
  const bar = page.getByRole('tablist').and(page.locator(':not([inert] *)'));
  for (const [name, open] of Object.entries(OPENERS)) {
    await test.step(name, async () => {
      await open(page);
      await expectAccessible(page);
      await expect(async () => {
        await page.keyboard.press('Escape');
        await expect(page.getByRole('dialog')).toHaveCount(0, { timeout: 1000 });
        await expect(bar).toBeVisible({ timeout: 1000 });
      }).toPass();
    });
  }
});
