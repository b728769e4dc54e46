import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from '@playwright/test';
import { startProcess } from '../../scripts/processes.mjs';
import { startServices } from '../../scripts/services.mjs';
import { backendClient } from '../backend';
import { type OwnCompanion, startCompanion } from '../hosts/ownCompanion';
import { startPublicProxy } from '../hosts/publicProxy';
import { expect, test, type World } from '../kinzo';
import { signIn } from '../pages/enter';
import { card, rowCards, saveFromHome } from '../pages/libraryPage';
import { field, heading, openTab, press } from '../pages/locators';
import { expectAllPlaying, startParty } from '../pages/partyPlayers';
import { offerSources } from '../pages/playerPage';

test.setTimeout(300_000);

async function fill(page: Page, typed: Record<string, string>): Promise<void> {
  for (const [name, text] of Object.entries(typed)) await field(page, name).fill(text);
}

/** Several computers with their own Kinzo, which share a backend behind a proxy. */
async function gatherComputers(browser: Browser, world: World) {
  const folder = await mkdtemp(join(tmpdir(), 'kinzo-shared-'));
  const { API_BASE_URL: _, ...samples } = JSON.parse(world.launchSettings);
  let port = 0;
  const proxy = await startPublicProxy(() => port);
  const ends: (() => unknown)[] = [proxy.end, () => rm(folder, { recursive: true, force: true })];
  /** The backend address that each computer's pages use. */
  const askedAt: Record<string, string> = {};
  return {
    /** Returns a function that opens this Kinzo in a new browser context. */
    async start(name: string, isSharing: boolean) {
      const kinzo = await startServices({
        env: { ...samples, KINZO_HOME: join(folder, name), KINZO_TEST: '' },
        anyPort: true,
        hasSamples: false,
        ...(isSharing && { accounts: proxy.address }),
      });
      ends.unshift(kinzo.stop);
      askedAt[name] = kinzo.backend;
      return async () => {
        const context = await browser.newContext({ baseURL: kinzo.app });
        ends.unshift(() => context.close());
        const page = await context.newPage();
        await page.goto('/');
        return page;
      };
    },
    /** Starts the shared backend on this computer. */
    async share(name: string) {
      const own = { KINZO_HOME: join(folder, name), KINZO_PORT: String(port), KINZO_PUBLIC_URL: proxy.address };
      const { ready, stop } = startProcess('backend', { env: { ...own, KINZO_TEST: '1' }, flags: ['--keep'] });
      ends.unshift(stop);
      const { address } = await ready;
      port = Number(new URL(address).port);
      // The computer's own Kinzo needs two seconds to switch to the shared backend, and doesn't respond meanwhile.
      await expect(async () => fetch(`${askedAt[name]}/config/season`)).toPass();
      return { stop, client: backendClient(address) };
    },
    async close() {
      for (const end of ends) await end();
    },
  };
}

test('a friend creates an account at the host’s backend, resets the password, and watches with the host after a restart', async ({
  browser,
  world,
}) => {
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const computers = await gatherComputers(browser, world);
  try {
    // The host's own Kinzo starts first, and runs the account backend itself while the shared one is off.
    const openHosts = await computers.start('host', false);
    const { client, stop } = await computers.share('host');
    const openFriends = await computers.start('friend', true);

    const email = 'ben@example.org';
    const first = await openFriends();
    await press(first, 'No account? Sign up');
    await fill(first, { Username: 'ben', Email: email, Password: 'Password1' });
    await press(first, 'Create Account');
    await expect(heading(first, 'Enter your sign-in code')).toBeVisible();
    await field(first, 'Enter your sign-in code').fill(await client.lastCode(email));
    await first.keyboard.press('Enter');
    await expect(first.getByRole('tab', { name: 'Home', selected: true })).toBeVisible({ timeout: 40_000 });

    const ben = await openFriends();
    const opened = ben.waitForEvent('popup');
    await ben.getByRole('link', { name: 'Forgot your password?' }).click();
    const site = await opened;
    await fill(site, { Email: email });
    await press(site, 'Send a code');
    await field(site, 'Code').waitFor();
    await fill(site, { Code: await client.lastCode(email), 'New password': 'Another2' });
    await press(site, 'Change the password');
    await expect(heading(site, 'The password is changed')).toBeVisible();

    const anna = await openHosts();
    const people = [
      { page: anna, account: await client.createAccount({ username: 'anna' }) },
      { page: ben, account: await client.signIn(email, 'Another2') },
    ] as const;
    for (const { page, account } of people) await signIn(page, account);
    await stop();
    await computers.share('host');
    await startParty(...people, 'The Last Lamplighter');
    await expectAllPlaying(...people);
  } finally {
    await computers.close();
  }
});

test('each backend has its own account and films, whichever one Kinzo used before', async ({ page, world }) => {
  const folder = await mkdtemp(join(tmpdir(), 'kinzo-other-'));
  const env = { KINZO_HOME: folder, KINZO_TEST: '1', KINZO_PORT: '0' };
  const other = startProcess('backend', { env });
  const { address } = await other.ready;
  let companion: OwnCompanion | undefined;
  const stop = async () => companion?.child.kill() && (await once(companion.child, 'exit'));
  /** Restarts the companion with this backend, on the same port: the browser stores a page's data by its address. */
  async function startWith(accounts: string): Promise<void> {
    await stop();
    const KINZO_PORT = companion ? new URL(companion.address).port : '0';
    const KINZO_LAUNCH_SETTINGS = JSON.stringify({ ...JSON.parse(world.launchSettings), API_BASE_URL: accounts });
    companion = await startCompanion({ ...env, KINZO_PORT, KINZO_LAUNCH_SETTINGS });
    await page.goto(companion.address);
  }
  try {
    const films = { [world.backend]: 'The Quiet Machine', [address]: 'The Last Lamplighter' };
    for (const [accounts, film] of Object.entries(films)) {
      await startWith(accounts);
      const { email, password } = await backendClient(accounts).createAccount();
      await fill(page, { Email: email, Password: password });
      await press(page, 'Sign In');
      await saveFromHome(page, film);
    }
    for (const [accounts, film] of Object.entries(films)) {
      await startWith(accounts);
      await openTab(page, 'Library');
      await expect(card(page, film)).toBeVisible();
      await expect(rowCards(page, 'Plan to watch')).toHaveCount(1);
    }
  } finally {
    await Promise.all([stop(), other.stop()]);
    await rm(folder, { recursive: true, force: true });
  }
});
