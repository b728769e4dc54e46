import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { expect, test } from '../kinzo';
import { expectAccessible } from '../pages/accessibility';
import { enterAsGuest, signIn as signInToHome } from '../pages/enter';
import { saveFromHome } from '../pages/libraryPage';
import { described, field, heading, openTab, press } from '../pages/locators';
import { openSettings, settingsRow } from '../pages/settingsPage';
import { translatePage } from '../pages/translation';

const home = (page: Page) => page.getByRole('tab', { name: 'Home', selected: true });

const openProfiles = (page: Page) => openSettings(page, 'Account', 'Manage profiles');

async function fill(page: Page, typed: Record<string, string>): Promise<void> {
  for (const [name, text] of Object.entries(typed)) await field(page, name).fill(text);
}

async function signIn(page: Page, { email, password }: Pick<AccountDevice, 'email' | 'password'>): Promise<void> {
  await page.goto('/');
  await fill(page, { Email: email, Password: password });
  await press(page, 'Sign In');
}

async function startNewAccount(page: Page, email: string): Promise<void> {
  await page.goto('/');
  await page.getByRole('button', { name: 'No account? Sign up' }).click();
  await expect(field(page, 'Username')).toHaveAccessibleDescription(/ You still sign in with email\.$/);
  const username = email.split('@')[0]!;
  await fill(page, { Username: username, 'Main profile name': 'Anna', Email: email, Password: 'Password1' });
  await expectAccessible(page);
  await press(page, 'Create Account');
}

const sizes = { phone: { width: 412, height: 915 }, tablet: { width: 1280, height: 800 } };
for (const [size, viewport] of Object.entries(sizes)) {
  test.describe(`on a ${size}`, () => {
    test.use({ viewport, screen: viewport });

    test('a new user creates an account, enters the code and gets to Home', async ({ page, world }) => {
      const email = `new-${size}@example.org`;
      await startNewAccount(page, email);
      await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
      await expect(field(page, 'Enter your sign-in code')).toBeFocused();
      await page.reload();
      const code = await backendClient(world.backend).lastCode(email);
      await field(page, 'Enter your sign-in code').fill(`${code.slice(0, 3)}-${code.slice(3)}`);
      await page.keyboard.press('Enter');
      await expect(home(page)).toBeVisible();
      await page.reload();
      await expect(home(page)).toBeVisible();
      await openProfiles(page);
      await expect(page.getByRole('button', { name: /^Use / })).toHaveAccessibleName('Use Anna');
    });
  });
}

test('back leads from the code to the filled form after a confirmation, and from there to sign-in', async ({
  page,
}) => {
  await startNewAccount(page, 'mistyped@example.org');
  await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
  await page.goBack();
  await press(page, 'Sign out');
  await expect(heading(page, 'Create account')).toBeVisible();
  await expect(field(page, 'Main profile name')).toHaveValue('Anna');
  await page.goBack();
  await expect(heading(page, 'Welcome back')).toBeVisible();
  await fill(page, { Password: 'Password1' });
  await press(page, 'Sign In');
  await expect(page.getByRole('status')).toContainText("This account server doesn't send emails");
  await expect(page.getByText('We sent a 6-digit code')).toBeHidden();
  await press(page, 'Use another account');
  await expect(heading(page, 'Welcome back')).toBeVisible();
  await expect(field(page, 'Email')).toHaveValue('');
});

test('typing a password adds no history entry, with which Firefox would save half of it, even while it is shown', async ({
  page,
}) => {
  await page.goto('/');
  await field(page, 'Password').click();
  await page.keyboard.type('Pa');
  await press(page, 'Show the password');
  const entries = await page.evaluate(() => history.length);
  await field(page, 'Password').press('End');
  await page.keyboard.type('role');
  await expect(field(page, 'Password')).toHaveValue('Parole');
  expect(await page.evaluate(() => history.length)).toBe(entries);
});

test('links between sign-in and sign-up keep their names when the browser translates the page', async ({ page }) => {
  await page.goto('/');
  const names = ['No account? Sign up', 'Have an account? Sign in'];
  for (const name of [...names, names[0]!]) {
    await page.getByRole('button', { name, exact: true }).waitFor();
    await translatePage(page);
    await press(page, name);
  }
});

test('Tab focuses the info button of an empty field, and skips that of a filled one', async ({ page }) => {
  await page.goto('/');
  await press(page, 'No account? Sign up');
  await field(page, 'Username').focus();
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
  await expect(page.getByRole('dialog', { name: 'Info' })).toContainText('Permanent account username');
  await page.keyboard.press('Escape');
  await field(page, 'Username').fill('anna');
  await page.keyboard.press('Tab');
  await expect(field(page, 'Main profile name')).toBeFocused();
});

test('a guest who mistypes the email address can start again with their data, which an existing account gets only after a confirmation', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const { email, password } = await backend.createAccount();
  await page.goto('/');
  await press(page, 'Continue without account');
  await saveFromHome(page, 'The Quiet Machine');
  const saved = async () => {
    await openTab(page, 'Library');
    await expect(page.getByRole('button', { name: /^The Quiet Machine/ })).toBeVisible();
  };
  await openSettings(page, 'Account', 'Sign in or create an account');
  await press(page, 'No account? Sign up');
  await fill(page, { Username: 'guest', Email: 'guset@example.org', Password: 'Password1' });
  await press(page, 'Create Account');
  await press(page, 'Use another account');
  await expect(field(page, 'Email')).toHaveValue('guset@example.org');
  await press(page, 'Continue without account');
  await saved();

  await openSettings(page, 'Account', 'Sign in or create an account');
  await fill(page, { Email: email, Password: password });
  await press(page, 'Sign In');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await press(page, 'No account? Sign up');
  await fill(page, { Username: 'guest', Email: 'right@example.org', Password: 'Password1' });
  await press(page, 'Create Account');
  await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
  await field(page, 'Enter your sign-in code').fill(await backend.lastCode('right@example.org'));
  await page.keyboard.press('Enter');
  await expect(home(page)).toBeVisible();
  await saved();
});

test('a guest whose new account can’t load its profiles gets back to their data', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const email = 'stranded@example.org';
  await enterAsGuest(page);
  await saveFromHome(page, 'The Quiet Machine');
  await openSettings(page, 'Account', 'Sign in or create an account');
  await press(page, 'No account? Sign up');
  await fill(page, { Username: 'stranded', Email: email, Password: 'Password1' });
  await press(page, 'Create Account');
  await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
  await backend.planResponse({ path: '/profiles', status: 500, times: 1000 });
  await field(page, 'Enter your sign-in code').fill(await backend.lastCode(email));
  await page.keyboard.press('Enter');
  await expect(heading(page, 'Your profiles could not be loaded')).toBeVisible();
  await press(page, 'Use another account');
  await openTab(page, 'Library');
  await expect(page.getByRole('button', { name: /^The Quiet Machine/ })).toBeVisible();
  await openSettings(page, 'Account');
  await expect(settingsRow(page, 'Sign in or create an account')).toBeVisible();

  // The account exists, although its profiles couldn't be loaded. Signing in to it takes over the guest's data.
  await backend.reset();
  await settingsRow(page, 'Sign in or create an account').click();
  await fill(page, { Email: email, Password: 'Password1' });
  await press(page, 'Sign In');
  await openTab(page, 'Library');
  await expect(page.getByRole('button', { name: /^The Quiet Machine/ })).toBeVisible();
});

test('signing out first sends pending changes, and warns if they would be lost', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  const saved = async () =>
    (await account.request('GET', `/sync/snapshot?profileId=${account.profileId}`)).data.library.length;
  await signInToHome(page, account);
  await backend.planResponse({ path: '/*', status: 503, times: 1000 });
  await saveFromHome(page, 'The Quiet Machine');
  await openSettings(page, 'Account', 'Sign out');
  await press(page.getByRole('dialog'), 'Sign out');
  const question = page.getByRole('dialog', { name: /^Sign out and lose changes\?/ });
  await expect(question).toContainText('signing out deletes them: library and history.');
  await press(question, 'Cancel');
  await backend.reset();
  await expect.poll(saved).toBe(1);

  await openSettings(page, 'Playback');
  await page.getByRole('switch', { name: 'Auto play', exact: true }).click();
  await openSettings(page, 'Account', 'Sign out');
  await press(page.getByRole('dialog'), 'Sign out');
  await expect(heading(page, 'Welcome back')).toBeVisible();
  const { settings } = await account.request('GET', `/sync/settings?profileId=${account.profileId}`);
  expect(settings?.autoPlay).toBe(true);
});

test('changes made after the session was revoked reach the account at the next sign-in, and nobody else can delete them without a warning', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const [account, other] = [await backend.createAccount(), await backend.createAccount()];
  await signInToHome(page, account);
  await backend.endSessions(account.email);
  await saveFromHome(page, 'The Quiet Machine');
  await page.reload();
  await expect(page.getByRole('alert')).toHaveText('Session ended, please sign in again');
  const question = page.getByRole('dialog', { name: /^Continue and lose changes\?/ });
  await fill(page, { Email: other.email, Password: other.password });
  for (const entrance of ['Sign In', 'Continue without account']) {
    await press(page, entrance);
    await press(question, 'Cancel');
  }
  await signInToHome(page, account);
  const { request, profileId } = await backend.signIn(account.email, account.password);
  const saved = async () => (await request('GET', `/sync/snapshot?profileId=${profileId}`)).data.library.length;
  await expect.poll(saved).toBe(1);
});

test('a guest whose new session is revoked before confirmation is told so, and can continue as a guest', async ({
  page,
  world,
}) => {
  await page.goto('/');
  await press(page, 'Continue without account');
  await openSettings(page, 'Account', 'Sign in or create an account');
  await press(page, 'No account? Sign up');
  await fill(page, { Username: 'brief', Email: 'brief@example.org', Password: 'Password1' });
  await press(page, 'Create Account');
  await expect(heading(page, 'Enter your sign-in code')).toBeVisible();
  await backendClient(world.backend).endSessions('brief@example.org');
  await page.reload();
  await expect(page.getByRole('alert')).toHaveText('Session ended, please sign in again');
  await press(page, 'Continue without account');
  await expect(home(page)).toBeVisible();
});

test('one tap leads to Home without an account, also after a restart', async ({ page }) => {
  await page.goto('/');
  await press(page, 'Continue without account');
  await expect(home(page)).toBeVisible();
  await page.reload();
  await expect(home(page)).toBeVisible();
});

test('leaving a kid’s profile requires the parental PIN', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount({ profileName: 'Anna' });
  const type = (digits: string) => page.keyboard.type(digits);
  await signIn(page, account);
  await expect(home(page)).toBeVisible();
  await openProfiles(page);
  await press(page, 'Manage profiles');
  await press(page, 'Add Kids');
  await expect(field(page, 'Profile name')).toHaveValue('Kids');
  await expectAccessible(page);
  await press(page, 'Create Profile');
  await press(page, 'Set PIN');
  for (const digit of '1234') await press(page, digit);
  await type('1234');
  await expect(page.getByText('Parental PIN set.')).toBeVisible();
  await page.goBack();
  await press(page, 'Done');
  await described(page, 'kids profile', 'Use Kids').click();
  const pinForGrownUps = page.getByText('Only a grown-up profile can set or change the parental PIN.');
  await expect(pinForGrownUps).toBeVisible();

  await openProfiles(page);
  await expect(page.getByRole('button', { name: 'Use Anna' })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Manage profiles' })).toHaveCount(0);
  await press(page, 'Use Anna');
  const question = page.getByRole('dialog', { name: 'Enter parental PIN' });
  await expect(question).toContainText('Enter the parental PIN to leave the kid profile.');
  await expectAccessible(page);
  await page.keyboard.press('Escape');
  await expect(question).toBeHidden();
  await press(page, 'Use Anna');
  await expect(question).toBeVisible();
  await type('4321');
  await expect(question).toContainText('Incorrect PIN. Try again.');
  await type('1234');
  await expect(page.getByText('Locks kid profiles and management.')).toBeVisible();
  await openProfiles(page);
  await expect(page.getByRole('button', { name: 'Manage profiles', exact: true })).toBeVisible();
});

test("a PIN entered earlier doesn't open the profiles for the kid who uses the device next", async ({
  page,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount({ profileName: 'Anna' });
  await account.request('POST', '/profiles/pin', { pin: '1234' });
  await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signInToHome(page, account, 'Anna');
  await openProfiles(page);
  await press(page, 'Manage profiles');
  await expect(page.getByRole('dialog', { name: 'Enter parental PIN' })).toBeVisible();
  await page.keyboard.type('1234');
  await described(page, 'kids profile', 'Edit Tim').click();
  await press(page, 'Use This Profile');
  await expect(page.getByText('Only a grown-up profile can set or change the parental PIN.')).toBeVisible();
  await openProfiles(page);
  await expect(heading(page, "Who's watching?")).toBeVisible();
  await expect(page.getByRole('button', { name: 'Manage profiles' })).toHaveCount(0);
});

test('a kid whose profile was deleted on another device can’t open another one without the PIN', async ({
  page,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount({ profileName: 'Anna' });
  await account.request('POST', '/profiles/pin', { pin: '1234' });
  const { profile } = await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signIn(page, account);
  await press(page, 'Use Tim');
  await expect(home(page)).toBeVisible();
  await account.request('DELETE', `/profiles/${profile.id}`);
  await page.reload();
  await press(page.getByRole('dialog', { name: /^Profile deleted/ }), 'OK');
  await press(page, 'Use Anna');
  const question = page.getByRole('dialog', { name: 'Enter parental PIN' });
  await question.getByRole('button', { name: 'Close' }).click();
  // Waits for the dialog's exit animation, during which input would be lost.
  await expect(question).toHaveCount(0);
  await expect(home(page)).toHaveCount(0);
  await press(page, 'Use Anna');
  await expect(question).toBeVisible();
  await page.keyboard.type('1234');
  await expect(home(page)).toBeVisible();
});

test("if the profiles can't be loaded the app says so and retries automatically", async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await backend.planResponse({ path: '/profiles', status: 500, times: 1000 });
  await signIn(page, account);
  await expect(heading(page, 'Your profiles could not be loaded')).toBeVisible();
  await backend.reset();
  await expect(home(page)).toBeVisible();
  await expect.poll(async () => (await account.request('GET', '/profiles')).profiles).toHaveLength(1);
});

test('profiles can be renamed and deleted, and back leaves each step', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount({ profileName: 'Anna' });
  await account.request('POST', '/profiles', { name: 'Ben' });
  await signIn(page, account);
  await press(page, 'Use Anna');
  await expect(home(page)).toBeVisible();
  await openProfiles(page);
  await press(page, 'Manage profiles');
  await press(page, 'Edit Ben');
  const name = field(page, 'Profile name');
  await name.fill(' anna ');
  await press(page, 'Save Changes');
  await expect(page.getByRole('alert')).toHaveText('A profile with that name already exists');
  await expect(page.getByRole('alert')).toBeInViewport();
  await name.fill(' Benjamin ');
  await backend.planResponse({ path: '/profiles/*', method: 'PATCH', status: 500, body: {} });
  await press(page, 'Save Changes');
  await expect(page.getByRole('dialog', { name: 'Profile not saved. Please try again.' })).toBeVisible();
  await press(page, 'OK');
  await expect(name).toHaveValue(' Benjamin ');
  await press(page, 'Save Changes');
  await press(page, 'Edit Benjamin');
  await press(page, 'Delete Profile');
  await page.goBack();
  await expect(heading(page, 'Edit Profile')).toBeVisible();
  await press(page, 'Delete Profile');
  await press(page, 'Delete');
  await expect(page.getByRole('button', { name: /^Edit / })).toHaveAccessibleName('Edit Anna');

  await press(page, 'Edit Anna');
  await expect(page.getByRole('switch', { name: 'Kids Profile' })).toBeDisabled();
  await page.goBack();
  await expect(heading(page, 'Manage profiles')).toBeVisible();
  await page.goBack();
  await expect(heading(page, "Who's watching?")).toBeVisible();
  await page.goBack();
  await expect(heading(page, 'Account')).toBeVisible();
});

test('deleting the account leads to the sign-in screen, where its password is refused', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  await signIn(page, account);
  await expect(home(page)).toBeVisible();
  await openSettings(page, 'Account', 'Delete account');
  const remove = page.getByRole('button', { name: 'Delete My Account' });
  await fill(page, { 'Enter your password to confirm': 'wrong', 'Type DELETE to confirm': 'delete it' });
  await expect(remove).toBeDisabled();
  await field(page, 'Type DELETE to confirm').fill(' delete ');
  await remove.click();
  await expect(page.getByRole('alert')).toHaveText('Incorrect password');
  await field(page, 'Enter your password to confirm').fill(account.password);
  await remove.click();
  await expect(heading(page, 'Welcome back')).toBeVisible();
  await signIn(page, account);
  await expect(page.getByRole('alert')).toHaveText('Invalid email or password');
});

test('a refused sign-in says why and keeps the input', async ({ page, world }) => {
  const account = await backendClient(world.backend).createAccount();
  const says = (text: string) => expect(page.getByRole('alert')).toHaveText(text);
  await signIn(page, { email: account.email, password: 'Wrong1234' });
  await says('Invalid email or password');
  await expect(page.getByRole('button', { name: 'Sign In' })).toBeFocused();
  await page.context().setOffline(true);
  await press(page, 'Sign In');
  await says("Kinzo isn't running on this computer. Start it again.");
  await page.context().setOffline(false);
  await expect(field(page, 'Email')).toHaveValue(account.email);
  await expect(field(page, 'Password')).toHaveValue('Wrong1234');
  await startNewAccount(page, account.email);
  await says('Email already registered');
  await expect(field(page, 'Main profile name')).toHaveValue('Anna');
});

test('a forgotten password can be reset on its own page', async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const { email } = await backend.createAccount();
  await page.goto('/');
  const opened = page.waitForEvent('popup');
  await page.getByRole('link', { name: 'Forgot your password?' }).click();
  const site = await opened;
  await fill(site, { Email: email });
  await press(site, 'Send a code');
  await expect(field(site, 'Code')).toBeVisible();
  await fill(site, { Code: await backend.lastCode(email), 'New password': 'Another2' });
  await press(site, 'Change the password');
  await expect(heading(site, 'The password is changed')).toBeVisible();
  await signIn(page, { email, password: 'Another2' });
  await expect(home(page)).toBeVisible();
});

test('rejects a wrong code and an expired one, and limits how often a code can be requested', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const email = 'codes@example.org';
  await startNewAccount(page, email);
  const code = field(page, 'Enter your sign-in code');
  const banner = page.getByRole('alert');
  await expect(code).toBeVisible();
  const right = await backend.lastCode(email);
  const wrong = right === '000000' ? '111111' : '000000';
  await code.fill(wrong);
  await code.press('Enter');
  await expect(banner).toHaveText('Invalid or expired verification code');
  await expect(code).toBeFocused();
  await press(page, 'Send the code again');
  await expect(banner).toHaveText(/^A code was sent recently\. You can ask for a new one in \d\d s\.$/);
  await expect(page.getByRole('button', { name: /^Send again in \d\d s$/ })).toBeDisabled();
  await expect(code).toHaveValue(wrong);

  await backend.advanceClock(16 * 60_000);
  await code.fill(right);
  await press(page, 'Verify Email');
  await expect(banner).toHaveText('Invalid or expired verification code');
  await page.reload();
  await press(page, 'Send the code again');
  await expect(page.getByText('A new code was sent')).toBeVisible();
  await code.fill(await backend.lastCode(email));
  await press(page, 'Verify Email');
  await expect(home(page)).toBeVisible();
});
