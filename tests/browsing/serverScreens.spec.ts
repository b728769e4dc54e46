import { execFileSync } from 'node:child_process';
import { createServer } from 'node:https';
import { type AddressInfo, connect, createServer as createRelay, type Socket } from 'node:net';
import { pipeline } from 'node:stream';
import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { sampleServer } from '../mediaServers';
import { expectAccessible } from '../pages/accessibility';
import { comeBack, enterAsGuest, signIn } from '../pages/enter';
import { button, field, openTab } from '../pages/locators';
import { expectPlaying, pauseAt, pressControl, videoState } from '../pages/playerPage';
import { enterAddress, expectStatus, linkFromConnections, linkServer } from '../pages/serverPages';
import { openSettings } from '../pages/settingsPage';
import { planSample } from '../samples';

const row = (page: Page, name: string) => page.getByRole('group', { name, exact: true });
const card = (page: Page, rowName: string, name: string) => row(page, rowName).getByRole('button', { name });
const expectAlert = (page: Page, words: string) =>
  expect(page.getByRole('alert').filter({ hasText: words })).toBeVisible();

async function openPane(page: Page, name: string): Promise<void> {
  await openTab(page, 'Library');
  await page.getByRole('radio', { name }).click();
}

async function search(page: Page, words: string): Promise<void> {
  await openTab(page, 'Discover');
  const opener = page.getByLabel('Search movies & shows...').filter({ visible: true });
  await opener.first().click();
  await page.keyboard.press('Control+A');
  await page.keyboard.insertText(words);
}

// Each test links a server, and one waits for a request to time out.
test.describe.configure({ timeout: 120_000 });

test.beforeEach(({ page }) => {
  page.on('pageerror', (error) => expect.soft(error).toBeUndefined());
});

test('a discovered Jellyfin server can be linked by password, signed in again by Quick Connect, and unlinked', async ({
  page,
  world,
}) => {
  const server = await sampleServer(world, 'jellyfin');
  await enterAsGuest(page);
  await openSettings(page, 'Connections');
  await button(page, 'Connect a Jellyfin server').click();
  await button(page, /^Basement Emby/).click();
  await expectAlert(page, 'This is an Emby server. Use Connect an Emby server.');
  await expectAccessible(page);
  await button(page, /^Living Room Jellyfin/).click();
  // Otherwise the browser would fill in the saved Kinzo password, or offer to replace it with the server’s.
  await expect(field(page, 'Password')).not.toHaveAttribute('type', 'password');
  await field(page, 'User name').fill('ada');
  await field(page, 'Password').fill('wrong');
  await page.keyboard.press('Enter');
  await expectAlert(page, 'Wrong user name or password.');
  await button(page, 'Change server address').click();
  await button(page, 'Continue').click();
  await expect(field(page, 'Password')).toHaveValue('wrong');
  await expect(field(page, 'User name')).toHaveValue('ada');
  await field(page, 'Password').fill(server.password);
  await page.keyboard.press('Enter');
  await expectStatus(page, 'Online');
  await expect(page.getByRole('switch', { name: 'Shows' })).toBeChecked();
  await expect(page.getByRole('switch', { name: 'Music' })).toHaveCount(0);
  await button(page, /^Approve a sign-in/).click();
  await field(page, 'Quick Connect code').fill('000 000');
  await button(page, 'Approve').click();
  await expectAlert(page, 'That code is unknown or has expired.');
  await expectAccessible(page);
  await server.set({ hasQuickConnect: false });
  await button(page, 'Approve').click();
  await expectAlert(page, 'Quick Connect is turned off on this server.');
  await expectStatus(page, 'Online');
  await server.set({ hasQuickConnect: true });

  await server.revokeTokens();
  await button(page, 'Check connection').click();
  await button(page, 'Sign in again').click();
  const code = (await page.getByRole('status', { name: /^Code / }).textContent()) ?? '';
  await server.approveCode(code);
  await expectStatus(page, 'Online');

  await button(page, 'Unlink Living Room').click();
  await button(page, 'Unlink').click();
  await expect(button(page, 'Connect a Jellyfin server')).toBeVisible();
  await expect(button(page, /^Living Room/)).toHaveCount(0);
  expect(await server.log()).toContainEqual(expect.objectContaining({ path: '/Sessions/Logout', status: 204 }));
});

for (const flavor of ['jellyfin', 'emby'] as const) {
  test(`one device of an account signs another one in to its ${flavor} server`, async ({ page, world, browser }) => {
    const server = await sampleServer(world, flavor);
    const account = await backendClient(world.backend).createAccount();
    await signIn(page, account);
    await linkServer(page, server);

    const other = await browser.newPage({ baseURL: world.app, viewport: { width: 412, height: 915 } });
    await signIn(other, account);
    await openSettings(other, 'Connections');
    await button(other, new RegExp(`^${server.name}`)).click();
    await button(other, 'Sign in').click();
    await button(other, 'Sign in with my other device').click();
    await page.getByRole('dialog', { name: `wants to sign in to ${server.name}` }).waitFor();
    await button(page, 'Approve').click();
    await expect(other.getByText('Signed in.', { exact: true })).toBeVisible();
    await expectStatus(other, 'Online');
    await other.close();
  });
}

test('an address without a supported server says why', async ({ page, world }) => {
  const server = await sampleServer(world, 'jellyfin');
  const request = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout - -subj /CN=stranger';
  const pem = execFileSync('openssl', request.split(' '), { stdio: 'pipe' });
  const untrusted = createServer({ key: pem, cert: pem }).unref();
  await new Promise<void>((resolve) => untrusted.listen(0, '127.0.0.1', resolve));
  await enterAsGuest(page);
  await openSettings(page, 'Connections');
  await button(page, 'Connect a Jellyfin server').click();
  await enterAddress(page, `https://127.0.0.1:${(untrusted.address() as AddressInfo).port}`);
  await expectAlert(page, "This server's certificate is not trusted");
  untrusted.close();

  const sound = { condition: 'up', version: '12.3.0', isSetUp: true, redirectTo: null } as const;
  for (const [fault, words] of [
    [{ condition: 'html' }, 'No server answered at that address.'],
    [{ condition: 'starting' }, 'Server starting, try again in a moment.'],
    [{ version: '10.8.13' }, 'Update it to Jellyfin 10.9 or newer.'],
    [{ isSetUp: false }, 'This server is not set up yet.'],
    [{ redirectTo: world.samples }, 'This address sends Kinzo on to another server'],
    [{ condition: 'silent' }, 'No server answered at that address.'],
  ] as const) {
    await server.set({ ...sound, ...fault });
    await enterAddress(page, server.address);
    await expectAlert(page, words);
  }
});

test("the Library tab shows a server's rows, loads more pages, and handles the server going offline", async ({
  page,
  world,
}) => {
  const server = await sampleServer(world, 'jellyfin');
  await server.set({ extraFilms: 120, playsTestCard: true });
  await server.watch('Holiday at the Lake', 40);
  await server.watch('Small Hours 1x2', 60);
  await enterAsGuest(page);
  await linkServer(page, server);
  await openPane(page, server.name);
  await expect(card(page, 'In progress', 'Holiday at the Lake')).toBeVisible();
  await expectAccessible(page);

  const archiveCards = row(page, 'Archive').getByRole('button', { name: /^Reel/ });
  const reachLast = () =>
    archiveCards.evaluateAll((cards) => {
      cards.at(-1)?.scrollIntoView({ inline: 'start' });
      return cards.at(-1)?.textContent;
    });
  await expect.poll(reachLast, { intervals: [50], timeout: 40_000 }).toContain('Reel 00120');
  const archive = (await server.item('Archive')).id;
  const pages = (await server.log()).filter(({ query }) => query.ParentId === archive);
  expect(pages.map(({ query }) => query.StartIndex)).toEqual(['0', '50', '100']);

  await server.set({ condition: 'off' });
  await button(page, 'Refresh Living Room').click();
  await expectAlert(page, 'Server offline');
  await button(page, /^Away from home/).click();
  await field(page, 'Address outside your home').fill((await sampleServer(world, 'emby')).address);
  await button(page, 'Save address').click();
  await expectAlert(page, 'That is a different server.');
  await server.set({ condition: 'starting' });
  await button(page, 'Try again').click();
  await expectAlert(page, 'Server starting');
  await server.set({ condition: 'up' });
  await comeBack(page);
  await expect(page.getByText('Server starting')).toBeHidden();

  await openTab(page, 'Settings');
  await page.getByRole('switch', { name: 'Collections' }).click();
  await openTab(page, 'Library');
  await expect(row(page, 'Collections')).toHaveCount(0);
  // The title was watched on another device after the row loaded.
  await server.watch('Small Hours 1x2', 80);
  await card(page, 'In progress', 'Small Hours').click();
  await expectPlaying(page);
  expect((await videoState(page)).time).toBeGreaterThanOrEqual(79);
});

test('a server is reached at its remote address, and the selected version of a film plays to its end', async ({
  page,
  world,
}) => {
  const server = await sampleServer(world, 'jellyfin');
  await server.watch('Holiday at the Lake', 40);
  const sockets: Socket[] = [];
  const home = createRelay((near) => {
    const far = connect(Number(new URL(server.address).port), '127.0.0.1');
    sockets.push(near, far);
    pipeline(near, far, near, () => {});
  }).unref();
  await new Promise<void>((resolve) => home.listen(0, '127.0.0.1', resolve));
  await enterAsGuest(page);
  await linkServer(page, { ...server, address: `127.0.0.1:${(home.address() as AddressInfo).port}` });
  home.close();
  for (const socket of sockets) socket.destroy();
  await openPane(page, server.name);
  await button(page, /^Away from home/).click();
  await field(page, 'Address outside your home').fill(server.address);
  await button(page, 'Save address').click();

  const { id } = await server.item('Holiday at the Lake');
  const MediaSources = Object.entries({ '2160p': 'missing', '1080p': id }).map(([Name, Id]) => ({ Name, Id }));
  await server.next({ path: `/Items/${id}/PlaybackInfo`, body: { MediaSources } });
  await card(page, 'In progress', 'Holiday at the Lake').click();
  await button(page, 'Play').click();
  await button(page, 'Living Room · 1080p').click();
  await expectPlaying(page);
  await pauseAt(page, 112);
  await pressControl(page, 'Close player');
  await expect(row(page, 'Movies')).toBeVisible();
  await expect(row(page, 'In progress')).toHaveCount(0);
});

test("a server's film can be marked as watched while no add-on responds", async ({ page, world }) => {
  const server = await sampleServer(world, 'jellyfin');
  await enterAsGuest(page);
  await linkServer(page, server);
  await planSample(world, { path: '/cinemeta/', status: 500, times: 1000 });
  await openPane(page, server.name);
  await card(page, 'Movies', 'The Weight of Snow').click();
  await button(page, 'More title actions').click();
  await button(page, 'Mark as watched').click();
  await expect.poll(() => server.item('The Weight of Snow')).toMatchObject({ isPlayed: true });
});

test('Search shows a row for each server, and a series missing in all catalogues plays', async ({ page, world }) => {
  const [emby, jellyfin] = await Promise.all([sampleServer(world, 'emby'), sampleServer(world, 'jellyfin')]);
  await enterAsGuest(page);
  await openSettings(page, 'Connections');
  await linkFromConnections(page, emby);
  await openSettings(page, 'Connections');
  await linkFromConnections(page, jellyfin);
  await search(page, 'the');
  await expect(card(page, 'On Basement', 'The Last Lamplighter')).toBeVisible();
  await expect(card(page, 'On Living Room', 'The Last Lamplighter')).toBeVisible();

  await jellyfin.set({ condition: 'silent' });
  await emby.set({ canPlayDirectly: false, showsPictureSubtitle: true, playsTestCard: true });
  await search(page, 'garden diaries');
  await expect(page.getByText('No other results')).toBeVisible();
  await card(page, 'On Basement', 'Garden Diaries Not linked to a title').click();
  await expect(row(page, 'On Living Room')).toHaveCount(0);
  await button(page, 'Season 2').click();
  await expectAccessible(page);
  await button(page, 'E2 First Frost').click();
  await expectPlaying(page);
  const { id } = await emby.item('Garden Diaries 2x2');
  const playing = async () => (await emby.log()).find(({ path }) => path.endsWith('/Sessions/Playing'))?.body;
  await expect.poll(playing).toMatchObject({ ItemId: id, PlayMethod: 'Transcode' });
  // The app asks the server for no subtitles, since they would be burned into the video.
  const conversion = (await emby.log()).find(({ path }) => path.endsWith('/master.m3u8'));
  expect(conversion?.query).not.toHaveProperty('SubtitleStreamIndex');
});

test("a kid's profile shows no grown-up title of a server", async ({ page, world }) => {
  const server = await sampleServer(world, 'emby');
  for (const name of ['The Weight of Snow', 'Harbour Lights 1x2', 'Holiday at the Lake', 'Pip and the Cloud Whale']) {
    await server.watch(name, 40);
  }
  const account = await backendClient(world.backend).createAccount();
  await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signIn(page, account, 'Tim');
  await linkServer(page, server);
  await openPane(page, server.name);
  await expect(card(page, 'In progress', 'Pip and the Cloud Whale')).toBeVisible();
  await expect(row(page, 'In progress').getByRole('button')).toHaveCount(1);
  await card(page, 'Collections', 'Other Worlds').click();
  await expect(page.getByRole('dialog').getByRole('button', { name: 'The Tin Astronaut' })).toBeVisible();
  await expect(page.getByRole('dialog').getByRole('button', { name: 'Beneath the Glass Sea' })).toHaveCount(0);
  await button(page, 'Cancel').click();
  await search(page, 'on');
  await expect(card(page, 'On Basement', 'The Tin Astronaut')).toBeVisible();
  await expect(card(page, 'On Basement', 'The Weight of Snow')).toHaveCount(0);
});
