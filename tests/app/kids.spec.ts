import type { Locator, Page } from '@playwright/test';
import { backendClient } from '../backend';
import { setDisk, simulateDisk } from '../fullDisk';
import { startCatalogHost } from '../hosts/catalogHost';
import { expect, test, type World } from '../kinzo';
import { accountWithAddons } from '../pages/addonsPage';
import { signIn } from '../pages/enter';
import { sampleTitles, watchPartOf } from '../pages/libraryPage';
import { button, field, openTab } from '../pages/locators';
import { expectPlaying, offerSources, openTitle, pressPlay, sourceRow } from '../pages/playerPage';
import { openSettings } from '../pages/settingsPage';
import { planSample } from '../samples';

const FOR_KIDS = 'Pip and the Cloud Whale';
/** Similar to the film above, with an actor in common. */
const GROWN_UP = 'Beneath the Glass Sea';

const row = (page: Page, name: string) => page.getByRole('heading', { name }).locator('../..');
const cardIn = (page: Page, rowName: string, name: string) => row(page, rowName).getByRole('button', { name });

test('a kid sees no grown-up title in Continue Watching, among similar titles or on a person’s page', async ({
  page,
  world,
}) => {
  const account = await backendClient(world.backend).createAccount();
  account.profileId = (await account.request('POST', '/profiles', { name: 'Tim', isKid: true })).profile.id;
  // A title whose add-on was removed, so that the app can't look it up.
  const unknown = { imdbId: 'tt9999999', type: 'movie', title: 'Nobody Knows' };
  for (const title of [...(await sampleTitles(world, 'Mochi and the Moon Rabbits', 'Static Bloom')), unknown]) {
    await watchPartOf(account, title);
  }
  // The first lookups fail, and the app must retry them.
  await planSample(world, { path: '/cinemeta/meta/', status: 503, times: 8 });
  await signIn(page, account, 'Tim');
  await expect(cardIn(page, 'Continue Watching', 'Mochi')).toBeVisible();
  await expect(cardIn(page, 'Continue Watching', 'Static Bloom')).toHaveCount(0);

  // Wide enough to render entire rows.
  await page.setViewportSize({ width: 2400, height: 1000 });
  await openTitle(page, FOR_KIDS);
  await row(page, 'More Like This').scrollIntoViewIfNeeded();
  await expect(cardIn(page, 'More Like This', 'The Snow Globe Thief')).toBeVisible();
  await expect(cardIn(page, 'More Like This', GROWN_UP)).toHaveCount(0);
  await button(page, /^Kofi Mensah/).click();
  await expect(cardIn(page, 'Known for', FOR_KIDS)).toBeVisible();
  await expect(cardIn(page, 'Known for', GROWN_UP)).toHaveCount(0);

  await planSample(world, { path: '/cinemeta/', status: 503, times: 1000 });
  await page.reload();
  await expect(page.getByText("Couldn't reach your addons")).toBeVisible();
  await expect(cardIn(page, 'Continue Watching', 'Mochi')).toBeVisible();
  await expect(cardIn(page, 'Continue Watching', 'Static Bloom')).toHaveCount(0);
  await expect(cardIn(page, 'Continue Watching', unknown.title)).toHaveCount(0);
});

test('a kid sees no title without genres, or with foreign ones, unless it is known to be for kids', async ({
  page,
  world,
}) => {
  const known = await sampleTitles(world, FOR_KIDS, 'Neon Harbor');
  const titles = known.map(({ imdbId: id, title: name }) => ({ id, name }));
  const genre = { name: 'genre', options: ['Acción', 'Crimen', 'Familia', 'Terror'] };
  const search = { name: 'search' };
  const host = await startCatalogHost({
    Plain: {
      catalogs: [{ type: 'movie', id: 'all', name: 'Plain', extra: [search] }],
      titles: [...titles, { id: 'own:1', name: 'The Nun' }],
    },
    Cine: {
      catalogs: [{ type: 'movie', id: 'todo', name: 'Cine', extra: [search, genre] }],
      titles: [{ id: 'own:2', name: 'La Monja', genres: ['Terror'] }],
    },
  });
  const sample = `${world.samples}/cinemeta/manifest.json`;
  const account = await accountWithAddons(world.backend, [...host.manifestUrls, sample]);
  await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signIn(page, account, 'Tim');
  const expectOnlyForKids = async (within: Locator) => {
    await expect(button(within, FOR_KIDS)).toBeVisible();
    for (const name of ['Neon Harbor', 'The Nun', 'La Monja']) await expect(button(within, name)).toHaveCount(0);
  };
  await expectOnlyForKids(row(page, 'Plain Movies'));
  await expect(row(page, 'Popular Movies')).toBeVisible();
  await expect(row(page, 'Cine Movies')).toHaveCount(0);

  await openTab(page, 'Discover');
  await page.getByRole('combobox', { name: 'Plain' }).click();
  await expect(page.getByRole('radio', { name: 'Popular' })).toBeVisible();
  await expect(page.getByRole('radio', { name: 'Cine' })).toHaveCount(0);
  await page.keyboard.press('Escape');
  await button(page, /^Search movies/).click();
  // Both add-ons return all their titles for any search.
  await page.keyboard.type('zebra');
  await expectOnlyForKids(page.locator('body'));
  host.stop();
});

test("an invitation waits until a profile is chosen, and one to a grown-up film doesn't replace an earlier one to a film for kids", async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await page.goto('/');
  await field(page, 'Email').fill(account.email);
  await field(page, 'Password').fill(account.password);
  await button(page, 'Sign In').click();
  for (const { imdbId, type, title } of await sampleTitles(world, FOR_KIDS, GROWN_UP)) {
    const friend = await backend.createAccount();
    await friend.request('POST', '/friends/request', { username: account.user.username });
    await account.request('POST', '/friends/request', { username: friend.user.username });
    const socket = await friend.connect('party');
    const media = { mediaImdbId: imdbId, mediaType: type, mediaTitle: title };
    const { roomCode } = (await friend.request('POST', '/watchparty/rooms', media)).data;
    await socket.emitWithAck('room:join', { code: roomCode });
    const invitation = { targetUserId: account.user.id, roomCode };
    await expect.poll(async () => (await socket.emitWithAck('watchparty:invite', invitation)).success).toBe(true);
  }
  const card = page.getByRole('alert').filter({ hasText: 'WATCH PARTY INVITE' });
  await expect(card.waitFor({ timeout: 3000 })).rejects.toThrow();
  await button(page, /^Use Tim/).click();
  await expect(card).toContainText(FOR_KIDS);
  await expect(card).not.toContainText(GROWN_UP);
});

/** Opens a kid's profile of an account with a parental PIN. */
async function enterAsKidWithPin(page: Page, world: World) {
  const account = await backendClient(world.backend).createAccount();
  await account.request('POST', '/profiles/pin', { pin: '1234' });
  await account.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signIn(page, account, 'Tim');
  return account;
}

test("a party that a kid asked to join doesn't open over the profile picker after the kid's profile was deleted", async ({
  page,
  world,
}) => {
  const account = await enterAsKidWithPin(page, world);
  const host = await backendClient(world.backend).createAccount();
  const socket = await host.connect('party');
  const [film] = await sampleTitles(world, FOR_KIDS);
  const media = { mediaImdbId: film!.imdbId, mediaType: film!.type, mediaTitle: film!.title };
  const settings = { friendsOnly: false, approveJoins: true };
  const { roomCode } = (await host.request('POST', '/watchparty/rooms', { ...media, settings })).data;
  await socket.emitWithAck('room:join', { code: roomCode });

  await button(page, 'Friends').click();
  await button(page, 'Join a watch party with a code').click();
  await field(page, 'Watch party code').fill(roomCode);
  await button(page, 'Join watch party').click();
  await page.getByRole('dialog', { name: 'Asked to join' }).getByRole('button', { name: 'OK' }).click();
  const kid = (await account.request('GET', '/profiles')).profiles[1];
  await account.request('DELETE', `/profiles/${kid.id}`);
  await page.getByRole('dialog', { name: 'Profile deleted' }).getByRole('button', { name: 'OK' }).click();
  const presence = new Promise((resolve) => socket.once('room:present_state', resolve));
  socket.emit('room:join_decision', { userId: account.user.id, approve: true });
  expect(await presence, "the room doesn't wait for them").toMatchObject({ present: false });
  await button(page, 'Use Main').click();
  await expect(page.getByRole('dialog', { name: 'Enter parental PIN' })).toBeVisible();
});

test('the keypad for the PIN fits in the window of a laptop, also when zoomed', async ({ page, world }) => {
  await page.setViewportSize({ width: 1366, height: 607 });
  await enterAsKidWithPin(page, world);
  await openSettings(page, 'Account', 'Manage profiles');
  await button(page, 'Use Main').click();
  const question = page.getByRole('dialog', { name: 'Enter parental PIN' });
  await expect(button(question, /^Forgot PIN\?/)).toBeInViewport({ ratio: 1 });
  await page.setViewportSize({ width: 1093, height: 486 });
  await expect(button(question, '0')).toBeInViewport({ ratio: 1 });
  await page.setViewportSize({ width: 640, height: 360 });
  await page.keyboard.type('9999');
  await expect(question.getByText('Incorrect PIN')).toBeInViewport({ ratio: 1 });
});

test('signing out of a kid’s profile requires the parental PIN, also after a reload', async ({ page, world }) => {
  await enterAsKidWithPin(page, world);
  const question = page.getByRole('dialog', { name: 'Enter parental PIN' });
  const signOut = async (label: string) => {
    await openSettings(page, 'Account');
    await button(page, label).click();
    await page.getByRole('dialog').getByRole('button', { name: label, exact: true }).click();
    await expect(question).toBeVisible();
  };

  await signOut('Sign out all devices');
  await page.reload();
  await signOut('Sign out');
  await question.getByRole('button', { name: 'Close' }).click();
  await signOut('Sign out');

  // Holding a key must not use up the attempts.
  const digits = question.getByRole('progressbar', { name: 'Enter your 4-digit PIN' });
  await button(question, '9').focus();
  for (const [index, key] of ['Enter', '9'].entries()) {
    for (let repeat = 0; repeat < 6; repeat++) await page.keyboard.down(key);
    await page.keyboard.up(key);
    await expect(digits).toHaveAttribute('aria-valuenow', `${index + 1}`);
  }
  for (const key of ['Backspace', 'Backspace', '1', '2', '3', '4']) await page.keyboard.press(key);
  await expect(button(page, 'Continue without account')).toBeVisible();
});

test('“Continue here” in a kid’s tab doesn’t open the profile that a grown-up has chosen in another tab', async ({
  context,
  page,
  world,
}) => {
  await enterAsKidWithPin(page, world);
  const other = await context.newPage();
  await other.goto('/');
  await openSettings(other, 'Account', 'Manage profiles');
  await button(other, 'Use Main').click();
  await other.getByRole('dialog', { name: 'Enter parental PIN' }).waitFor();
  await other.keyboard.type('1234');
  await expect(other.getByText('Locks kid profiles and management.')).toBeVisible();

  await button(page, 'Continue here').click();
  await button(page, 'Use Main').click();
  await expect(page.getByRole('dialog', { name: 'Enter parental PIN' })).toBeVisible();
});

test('after its session was revoked, a kid sees only titles for kids as a guest, and needs the PIN after signing in', async ({
  page,
  world,
}) => {
  const account = await enterAsKidWithPin(page, world);
  await backendClient(world.backend).endSessions(account.email);
  await page.reload();
  await expect(page.getByText('only kids-safe titles are shown')).toBeVisible();
  await button(page, 'Continue without account').click();
  const popular = row(page, 'Popular Movies');
  await expect(popular).toContainText('The Snow Globe Thief');
  await expect(popular).not.toContainText('The Quiet Machine');

  await openSettings(page, 'Account', 'Sign in or create an account');
  await field(page, 'Email').fill(account.email);
  await field(page, 'Password').fill(account.password);
  await button(page, 'Sign In').click();
  await button(page, 'Use Main').click();
  await expect(page.getByRole('dialog', { name: 'Enter parental PIN' })).toBeVisible();
  await page.keyboard.type('1234');
  await expect(popular).toContainText('The Quiet Machine');
});

test("a kid can't use a password saved by the browser to reset the PIN or delete the account", async ({
  page,
  world,
}) => {
  const account = await enterAsKidWithPin(page, world);
  await openSettings(page, 'Account');
  await button(page, 'Delete account').click();
  const question = page.getByRole('dialog', { name: 'Enter parental PIN' });
  await expect(question).toBeVisible();

  await button(question, /^Forgot PIN\?/).click();
  const password = field(page, 'Account password');
  // Browsers offer saved passwords in every password field, so this is a text field with masked characters.
  await expect(password).toHaveJSProperty('type', 'text');
  await expect(password).toHaveCSS('-webkit-text-security', 'disc');
  await password.fill(account.password);
  await button(page, 'Turn the PIN off').click();
  await button(page, 'Delete account').click();
  await expect(field(page, 'Enter your password to confirm')).toBeVisible();
});

test('a full disk neither stops a film nor lets a kid leave the profile', async ({ context, page, world }) => {
  await simulateDisk(context);
  await enterAsKidWithPin(page, world);
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  await pressPlay(page, FOR_KIDS);
  await sourceRow(page, 'Test card').click();
  await expectPlaying(page);
  await setDisk(page, 'full');
  await expect(page.getByText('The disk is full.')).toBeVisible();
  await expectPlaying(page);

  await page.reload();
  await expect(page.getByText('It will start as soon as there is space.')).toBeVisible();
  await setDisk(page, 'free');
  await openTab(page, 'Settings');
  await expect(page.getByText('Tim · Kids')).toBeVisible();
});
