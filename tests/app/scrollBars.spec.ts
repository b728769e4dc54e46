import { expect, test } from '../kinzo';
import { enterAsGuest } from '../pages/enter';
import { openTab } from '../pages/locators';

test('no scroll bar takes up space on Home and Discover', async ({ playwright, launchOptions, baseURL }) => {
  // Playwright hides scroll bars by default, unlike a user's browser.
  const browser = await playwright.chromium.launch({ ...launchOptions, ignoreDefaultArgs: ['--hide-scrollbars'] });
  const page = await browser.newPage({ baseURL, viewport: { width: 1280, height: 800 } });
  await enterAsGuest(page);
  const barWidths = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('*')]
        .filter(
          (view) => view.scrollHeight > view.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(view).overflowY),
        )
        .map((view) => view.offsetWidth - view.clientWidth),
    );
  for (const tab of ['Home', 'Discover']) {
    await openTab(page, tab);
    await expect.poll(async () => Math.max(...(await barWidths()))).toBe(0);
  }
  await browser.close();
});
