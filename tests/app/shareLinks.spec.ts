import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { enterAsGuest, signIn } from '../pages/enter';

const MEDIA = { mediaImdbId: 'tt0000001', mediaType: 'movie', mediaTitle: 'Neon Harbor' };

/** Doesn't wait for Home, since a dialog may cover it at once. */
async function submitSignIn(page: Page, friend: AccountDevice) {
  await page.getByRole('textbox', { name: 'Email', exact: true }).fill(friend.email);
  await page.getByRole('textbox', { name: 'Password', exact: true }).fill(friend.password);
  await page.getByRole('button', { name: 'Sign In', exact: true }).click();
}

test('a party link opens after sign-in, and also from a second tab', async ({ page, context, world }) => {
  const backend = backendClient(world.backend);
  const [host, friend] = await Promise.all([backend.createAccount(), backend.createAccount()]);
  const { roomCode } = (await host.request('POST', '/watchparty/rooms', MEDIA)).data;
  const question = `Join party ${roomCode}?`;

  await page.goto(`/party/${roomCode}`);
  await submitSignIn(page, friend);
  await expect(page.getByText(question)).toBeVisible();
  await expect(page.getByText(`Watch Neon Harbor with ${host.user.username}.`)).toBeVisible();

  const second = await context.newPage();
  await second.goto(`/party/${roomCode}`);
  await expect(second.getByText(question)).toBeVisible();
});

test('a guest who opens a link is asked to sign in', async ({ page }) => {
  await enterAsGuest(page);
  await page.goto('/add/ABCD-2345');
  await expect(page.getByText('Friends need a Kinzo account.')).toBeVisible();
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
  await expect(page.getByRole('textbox', { name: 'Email', exact: true })).toBeVisible();
});

test('Home offers a copied friend link on the first start if the clipboard may be read', async ({
  page,
  context,
  browser,
  world,
}) => {
  const backend = backendClient(world.backend);
  const [sender, friend] = await Promise.all([backend.createAccount(), backend.createAccount()]);
  const { friendCode } = (await sender.request('GET', '/friends/code')).data;
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.goto('/');
  await page.evaluate((text) => navigator.clipboard.writeText(text), `Add me: ${world.app}/add/${friendCode}.`);
  await submitSignIn(page, friend);
  await expect(page.getByText(`Add ${sender.user.username}?`)).toBeVisible();

  const sendersDevice = await browser.newPage({ baseURL: world.app, permissions: ['clipboard-read'] });
  const ownCode = sendersDevice.waitForRequest((request) => !!request.postData()?.includes('/friends/code'));
  await signIn(sendersDevice, sender);
  await (await ownCode).response();
  await sendersDevice.getByRole('button', { name: 'Friends', exact: true }).click();
  await expect(sendersDevice.getByText(/^Code: /).filter({ visible: true })).toBeVisible();
  await expect(sendersDevice.getByRole('dialog'), 'no offer of the own link').toHaveCount(0);
  await sendersDevice.close();
});
