import type { Page } from '@playwright/test';
import { backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { loseNextResponse } from '../lostResponses';
import { enterAsGuest, signIn } from '../pages/enter';
import { saveFromHome } from '../pages/libraryPage';
import { button, field, heading, openTab, press } from '../pages/locators';
import { openTitle } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';

/** Performs an action whose response is lost, and repeats it when the network is back. */
async function pressTwice(page: Page, request: string, doIt: () => Promise<unknown>): Promise<void> {
  const [method = '', path = ''] = request.split(' ');
  const line = await loseNextResponse(page, method, path, { isCutOff: true });
  await doIt();
  const failure = page.getByRole('dialog').getByText(/No connection|Couldn't reach Kinzo/);
  await failure
    .or(page.getByRole('alert').getByText(/Couldn't reach Kinzo/))
    .first()
    .waitFor();
  // First, since the dialog may close by itself when the network is back.
  if (await button(page, 'OK').isVisible()) await press(page, 'OK');
  line.mend();
  await doIt();
}

test('creating a profile, setting a PIN and deleting an account can be repeated after a lost response', async ({
  page,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount({ profileName: 'Anna' });
  await account.request('POST', '/profiles', { name: 'Ben' });
  const names = async () =>
    (await account.request('GET', '/profiles')).profiles.map(({ name }: { name: string }) => name);
  const isPin = async (pin: string) => (await account.request('POST', '/profiles/pin/verify', { pin })).data;
  await signIn(page, account, 'Anna');
  await openSettings(page, 'Account', 'Manage profiles');
  await press(page, 'Manage profiles');

  await press(page, 'Add Profile');
  await field(page, 'Profile name').fill('Cleo');
  await pressTwice(page, 'POST /profiles', () => press(page, 'Create Profile'));
  await press(page, 'Edit Cleo');
  expect(await names()).toEqual(['Anna', 'Ben', 'Cleo']);
  await pressTwice(page, 'DELETE /profiles/', async () => {
    await press(page, 'Delete Profile');
    await press(page, 'Delete');
  });
  await expect(page.getByRole('button', { name: /^Edit / })).toHaveCount(2);
  expect(await names()).toEqual(['Anna', 'Ben']);
  await press(page, 'Done');
  await page.goBack();

  await openSettings(page, 'Account', 'Parental PIN');
  await pressTwice(page, 'POST /profiles/pin', () => page.keyboard.type('12341234'));
  await expect(page.getByText('Parental PIN set.')).toBeVisible();
  expect(await isPin('1234')).toEqual({ valid: true, hasPin: true });
  await press(page, 'Remove PIN');
  await pressTwice(page, 'DELETE /profiles/pin', () => page.keyboard.type('1234'));
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(await isPin('1234')).toEqual({ valid: false, hasPin: false });

  await openSettings(page, 'Account', 'Delete account');
  await field(page, 'Enter your password to confirm').fill(account.password);
  await field(page, 'Type DELETE to confirm').fill('DELETE');
  const line = await loseNextResponse(page, 'POST', '/auth/account/delete', { isCutOff: true });
  await press(page, 'Delete My Account');
  await expect(page.getByRole('alert')).toContainText("Couldn't reach Kinzo");
  line.mend();
  // The app notices that the account is gone.
  await expect(heading(page, 'Welcome back')).toBeVisible();
});

test('so can actions with friends and a party', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const person = (name: string) => backend.createAccount({ username: `${name}-lost` });
  const account = await person('anna');
  const [asks, begs, asked, wanted, leaves, nags] = await Promise.all(
    ['asks', 'begs', 'asked', 'wanted', 'leaves', 'nags'].map(person),
  );
  const request = (from: typeof account, to: typeof account) =>
    from.request('POST', '/friends/request', { username: to.user.username });
  for (const friend of [leaves!, nags!]) {
    await request(account, friend);
    await request(friend, account);
  }
  await request(asks!, account);
  await request(begs!, account);
  await request(account, asked!);
  await signIn(page, account);
  await button(page, 'Friends').click();

  await pressTwice(page, 'POST /friends/accept/', () => press(page, 'Accept asks-lost'));
  await pressTwice(page, 'POST /friends/decline/', () => press(page, 'Decline begs-lost'));
  await pressTwice(page, 'POST /friends/cancel/', async () => {
    await press(page, 'More for asked-lost');
    await press(page, 'Cancel request');
  });
  await pressTwice(page, 'DELETE /friends/', async () => {
    await press(page, 'More for leaves-lost');
    await press(page, 'Remove friend');
    await press(page, 'Remove');
  });
  await pressTwice(page, 'POST /friends/block/', async () => {
    await press(page, 'More for nags-lost');
    await press(page, 'Block');
    await press(page.getByRole('dialog', { name: /^Block nags-lost/ }), 'Block');
  });
  const listOf = async (path: string, name: string) =>
    (await account.request('GET', `/friends${path}`)).data.map((one: Record<string, string>) => one[name]);
  expect([await listOf('', 'username'), await listOf('/requests', 'fromUsername')]).toEqual([['asks-lost'], []]);
  expect([await listOf('/sent', 'toUsername'), await listOf('/blocked', 'username')]).toEqual([[], ['nags-lost']]);
  await pressTwice(page, 'POST /friends/unblock/', () => press(page, 'Unblock'));
  // Until then, the next lost connection would also make this fail, and a second dialog would cover the page.
  await expect(button(page, 'Unblock')).toBeHidden();
  expect(await listOf('/blocked', 'username')).toEqual([]);

  await page.getByRole('textbox', { name: "Friend's name or code" }).fill(wanted!.user.username);
  await pressTwice(page, 'POST /friends/request', () => press(page, 'Add friend'));
  await expect(page.getByRole('dialog')).toContainText('Friend request already sent');
  expect(await listOf('/sent', 'toUsername')).toEqual(['wanted-lost']);
  await press(page, 'OK');
  await press(page, 'Go back');

  await openTitle(page, 'The Last Lamplighter');
  await press(page, 'Start a Watch Party');
  await pressTwice(page, 'POST /watchparty/rooms', () => press(page, 'Start party'));
  await expect(page.getByTestId('room-code')).toBeVisible();
});

test('a guest can repeat a sign-up whose response was lost, and keeps their data; a repeated report is stored once', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  await enterAsGuest(page);
  await saveFromHome(page, 'The Quiet Machine');
  await openSettings(page, 'About');
  await button(page, /^Feedback/).click();
  await button(page, /^Send feedback/).click();
  await field(page, 'Title').fill('Lost answers');
  await field(page, 'Details').fill('I heard nothing of it.');
  const line = await loseNextResponse(page, 'POST', '/feedback', { isCutOff: true });
  await press(page, 'Send');
  await expect(page.getByText("Couldn't reach Kinzo.")).toBeVisible();
  line.mend();
  await press(page, 'Send');
  await expect(page.getByText("Thanks, it's in.")).toBeVisible();
  expect((await backend.feedback()).filter(({ sent }) => sent.title === 'Lost answers')).toHaveLength(1);
  await press(page, 'Close');

  await openSettings(page, 'Account', 'Sign in or create an account');
  await press(page, 'No account? Sign up');
  await field(page, 'Username').fill('unheard');
  await field(page, 'Email').fill('unheard@example.org');
  await field(page, 'Password').fill('Password1');
  await pressTwice(page, 'POST /auth/register', () => press(page, 'Create Account'));
  await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
  await field(page, 'Enter your sign-in code').fill(await backend.lastCode('unheard@example.org'));
  await page.keyboard.press('Enter');
  await openTab(page, 'Library');
  await expect(page.getByRole('button', { name: /^The Quiet Machine/ })).toBeVisible();
});
