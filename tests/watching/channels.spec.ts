import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { startChannelHost } from '../hosts/channelHost';
import { test as base, expect, type World } from '../kinzo';
import { signIn } from '../pages/enter';
import { button } from '../pages/locators';
import {
  chooseEngine,
  expectPlaying,
  pressControl,
  pressPlay,
  seekTrack,
  showControls,
  sourceRow,
} from '../pages/playerPage';
import { resetSamples } from '../samples';

const test = base.extend<{ host: Awaited<ReturnType<typeof startChannelHost>> }>({
  host: async ({ world }, use) => {
    const host = await startChannelHost(world);
    await use(host);
    host.stop();
  },
});
test.use({ viewport: { width: 915, height: 412 } });

/** Long enough for the buffer to run empty. */
const AFTER_THE_BUFFER = { timeout: 90_000 };

async function watchChannel(page: Page, world: World, engine?: string): Promise<void> {
  const manifestUrl = `${world.samples}/lantern/manifest.json`;
  const manifest = await (await fetch(manifestUrl)).json();
  const account = await backendClient(world.backend).createAccount();
  await account.request('PUT', '/sync/addons', { addons: [{ id: manifest.id, manifestUrl, manifest }] });
  await signIn(page, account);
  if (engine) await chooseEngine(page, engine, account.profileId);
  // Scrolls to the last row, which has the channels.
  await expect(async () => {
    await page.keyboard.press('End');
    await expect(button(page, /^Test Card/)).toBeInViewport({ timeout: 500 });
  }).toPass();
  await pressPlay(page, 'Test Card');
  await sourceRow(page, 'Test Card').waitFor();
  await expect(button(page, 'Download')).toBeHidden();
  await sourceRow(page, 'Test Card').click();
  await expectPlaying(page);
}

test('a live channel has no seek bar, and a button back to live after a pause', async ({ page, world }) => {
  await watchChannel(page, world);
  await pressControl(page, 'Pause');
  await expect(page.getByRole('img', { name: 'Live', exact: true })).toBeVisible();
  await expect(seekTrack(page).or(button(page, 'Back 10 seconds')).or(page.getByText('Ends at'))).toBeHidden();
  await button(page, 'Go live').click();
  await expectPlaying(page);
  await expect(button(page, 'Go live')).toBeHidden();
});

test('a channel continues with a new URL once the old one has expired', async ({ page, world, host }) => {
  await host.offer('index.m3u8');
  await watchChannel(page, world);
  host.renewTicket();
  await resetSamples(world);
  await host.offer('index.m3u8');
  await expect.poll(() => host.requests.at(-1), AFTER_THE_BUFFER).toBe('/2/index.m3u8');
  await expectPlaying(page);
});

for (const [engine, badge] of Object.entries({ exo: 'Exo', mpv: 'MPV' })) {
  test(`${engine} reconnects to a channel whose host has closed the connection`, async ({ page, world, host }) => {
    await host.offer('channel.ts');
    await watchChannel(page, world, engine);
    // Many hosts allow one connection.
    expect(host.mostOpen()).toBe(1);
    host.requests.length = 0;
    host.hangUp();
    await expect.poll(() => host.requests.length, AFTER_THE_BUFFER).toBeGreaterThan(0);
    await expectPlaying(page);
    await showControls(page);
    await expect(page.getByText(badge, { exact: true })).toBeVisible();
  });
}

test('a channel continues after its host stopped sending for a while', async ({ page, world, host }) => {
  await host.offer('index.m3u8');
  await watchChannel(page, world);
  host.setSilent(true);
  await expect(page.getByText('Waiting for the source to answer')).toBeVisible(AFTER_THE_BUFFER);
  host.setSilent(false);
  await expectPlaying(page);
});

test('"Play again" resumes a channel that had ended, at its live position', async ({ page, world, host }) => {
  await host.offer('index.m3u8');
  await watchChannel(page, world);
  host.setOver(true);
  await expect(button(page, 'Play again')).toBeVisible(AFTER_THE_BUFFER);
  host.setOver(false);
  host.requests.length = 0;
  await pressControl(page, 'Play again');
  await expect.poll(() => host.requests.length).toBeGreaterThan(0);
  await expectPlaying(page);
});
