import type { Locator } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { signIn } from '../pages/enter';
import { button, field, openTab } from '../pages/locators';
import { openTitle } from '../pages/playerPage';

// A laptop's viewport at 400 % and 300 % zoom.
for (const viewport of [
  { width: 320, height: 256 },
  { width: 455, height: 216 },
]) {
  test.describe(`in a window of ${viewport.width} x ${viewport.height}`, () => {
    test.use({ viewport, hasTouch: false });

    /** Expects that the control can be scrolled into view, with nothing covering it. */
    const expectReachable = (control: Locator) => control.click({ trial: true, timeout: 20_000 });

    test('a banner’s title, search results and a party’s lobby can be reached', async ({ page, world }) => {
      await signIn(page, await backendClient(world.backend).createAccount());
      const name = (await page.getByRole('heading', { level: 1 }).boundingBox())!;
      const friends = (await button(page, 'Friends').boundingBox())!;
      expect(name.y).toBeGreaterThanOrEqual(friends.y + friends.height);
      const tabBar = (await page.getByRole('navigation').boundingBox())!;
      expect(tabBar.height).toBeLessThan(viewport.height / 2);

      await openTab(page, 'Discover');
      await button(page, 'Search movies & shows...').click();
      const words = page.getByRole('searchbox');
      await words.fill('lamplighter');
      await expect(page.getByRole('status').filter({ hasText: /^\d+ results?$/ })).toBeAttached();
      await expectReachable(button(page, /^The Last Lamplighter/));
      await words.fill('lamplighterzz');
      await expectReachable(page.getByText('Nothing matched “lamplighterzz”.'));
      await expect(page.getByRole('status').filter({ hasText: 'No results' })).toBeAttached();

      await openTab(page, 'Home');
      await openTitle(page, 'The Last Lamplighter');
      await button(page, 'Start a Watch Party').click();
      await button(page, 'Start party').click();
      await expect(page.getByTestId('room-code')).toBeInViewport({ ratio: 1 });
      await page.getByRole('tab', { name: 'Chat' }).click();
      await expectReachable(field(page, 'Type a message…'));
      await expectReachable(button(page, 'Start party'));

      // Wide enough for the tabs at the side, as on a phone in landscape.
      await page.setViewportSize({ width: 600, height: 260 });
      await expectReachable(page.getByText('Anyone can pause'));
    });
  });
}
